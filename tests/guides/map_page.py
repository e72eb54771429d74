#!/usr/bin/env python3
"""map_page.py PROGRAM: opens samples/map.html in a browser, clicks on the map, and asks the service what is there."""
import functools
import http.server
import json
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import threading
import time
import urllib.parse
import urllib.request

SAMPLES = pathlib.Path(__file__).resolve().parents[2] / "samples"
# Runs behind the page's own script, once its first places are there.
CLICK = """<script>
window.prompt = () => "Kiosk";
const wait = setInterval(() => {
  if (!places.getLayers().length) return;
  clearInterval(wait);
  map.fire("click", {latlng: L.latLng(53.1495, 9.9945)});
}, 50);
</script>"""


class Pages(http.server.SimpleHTTPRequestHandler):
    def log_message(self, *_):
        pass


def serve_pages(folder):
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Pages, directory=folder))
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


def start_service(program, folder, origin):
    host = json.loads((SAMPLES / "map.host.json").read_text()) | {"allowedOrigins": [origin], "port": 0, "state": "state"}
    (folder / "map.host.json").write_text(json.dumps(host))
    log = folder / "log"
    service = subprocess.Popen([program, "map.host.json"], cwd=folder, stdout=log.open("w"), stderr=subprocess.STDOUT)
    while not (listening := re.search(r"port (\d+)\.", log.read_text())):
        if service.poll() is not None:
            sys.exit("The server did not start:\n" + log.read_text())
        time.sleep(0.05)
    return service, f"http://localhost:{listening[1]}/rest/services/town/Orvane/0"


def find_kiosk(layer):
    query = urllib.parse.urlencode({"where": "name = 'Kiosk'", "outSR": 4326, "f": "geojson"})
    with urllib.request.urlopen(f"{layer}/query?{query}") as answer:
        return json.load(answer)["features"]


def main(program):
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as name:
        folder = pathlib.Path(name)
        for file in SAMPLES.glob("town.*"):
            shutil.copy(file, folder)
        (folder / "leaflet").symlink_to("/usr/share/javascript/leaflet")
        (folder / "map.html").write_text((SAMPLES / "map.html").read_text() + CLICK)
        origin = f"http://localhost:{serve_pages(folder)}"
        service, layer = start_service(pathlib.Path(program).resolve(), folder, origin)
        page = f"{origin}/map.html?{urllib.parse.urlencode({'layer': layer})}"
        browser = subprocess.Popen(["chromium", "--headless", "--no-sandbox", "--disable-gpu", f"--user-data-dir={folder}/browser",
                                    "--remote-debugging-port=0", page], stderr=subprocess.DEVNULL)
        try:
            deadline = time.monotonic() + 60
            while not (found := find_kiosk(layer)) and time.monotonic() < deadline:
                time.sleep(0.2)
        finally:
            browser.terminate()
            browser.wait()
            service.terminate()
            service.wait()
    if not found:
        sys.exit("The click added no place.")
    x, y = found[0]["geometry"]["coordinates"]
    if abs(x - 9.9945) > 1e-6 or abs(y - 53.1495) > 1e-6:
        sys.exit(f"The place lies at {x}, {y}.")


if __name__ == "__main__":
    main(*sys.argv[1:])
