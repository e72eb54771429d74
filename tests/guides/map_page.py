#!/usr/bin/env python3
"""map_page.py PROGRAM: opens samples/map.html in a browser: on a layer with more rows than it gets, on one that is
not there, on the service, and on an empty one, where it clicks and asks the service what is there."""
import contextlib
import functools
import http.server
import json
import pathlib
import queue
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
# Runs behind the page's own script: a click once the map is there, and the page's words to whoever serves it.
WATCH = """<script>
window.prompt = () => "Kiosk";
map.whenReady(() => {
  if (new URLSearchParams(location.search).has("click")) map.fire("click", {latlng: L.latLng(53.1495, 9.9945)});
});
const wait = setInterval(() => {
  if (note.hidden) return;
  clearInterval(wait);
  fetch(`said?${encodeURIComponent(note.textContent)}`);
}, 50);
</script>"""
SECONDS = 60
# By what stands behind the address of the service.
SAID = {
    "/0": "Not all are shown: zoom in.",
    "/77": "Invalid Layer or Table ID: 77.",
    "/": "The address of a layer ends in its number, as in /0.",
}


class Pages(http.server.SimpleHTTPRequestHandler):
    said = queue.Queue()

    def do_GET(self):
        if self.path.startswith("/said?"):
            self.said.put(urllib.parse.unquote(self.path.partition("?")[2]))
        super().do_GET()

    def log_message(self, *_):
        pass


def serve_pages(folder):
    server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Pages, directory=folder))
    threading.Thread(target=server.serve_forever, daemon=True).start()
    return server.server_port


@contextlib.contextmanager
def opened(page, folder):
    browser = subprocess.Popen(["chromium", "--headless", "--no-sandbox", "--disable-gpu", f"--user-data-dir={folder}/browser",
                                "--remote-debugging-port=0", page], stderr=subprocess.DEVNULL)
    try:
        yield
    finally:
        browser.terminate()
        browser.wait()


def write_map(folder):
    town = json.loads((folder / "town.map.json").read_text()) | {"maxRecordCount": 5}
    # Empty until the click.
    town["layers"].append({"id": 90, "name": "Kiosks", "source": "places", "definition": "name = 'Kiosk'"})
    (folder / "town.map.json").write_text(json.dumps(town))


def start_service(program, folder, origin):
    host = json.loads((SAMPLES / "map.host.json").read_text()) | {"allowedOrigins": [origin], "port": 0, "state": "state"}
    (folder / "map.host.json").write_text(json.dumps(host))
    log = folder / "log"
    service = subprocess.Popen([program, "map.host.json"], cwd=folder, stdout=log.open("w"), stderr=subprocess.STDOUT)
    while not (listening := re.search(r"port (\d+)\.", log.read_text())):
        if service.poll() is not None:
            sys.exit("The server did not start:\n" + log.read_text())
        time.sleep(0.05)
    return service, f"http://localhost:{listening[1]}/rest/services/town/Orvane"


def find_kiosk(layer):
    query = urllib.parse.urlencode({"where": "name = 'Kiosk'", "outSR": 4326, "f": "geojson"})
    with urllib.request.urlopen(f"{layer}/query?{query}") as answer:
        return json.load(answer)["features"]


def main(program):
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as name:
        folder = pathlib.Path(name)
        for file in SAMPLES.glob("town.*"):
            shutil.copy(file, folder)
        write_map(folder)
        (folder / "leaflet").symlink_to("/usr/share/javascript/leaflet")
        (folder / "map.html").write_text((SAMPLES / "map.html").read_text() + WATCH)
        origin = f"http://localhost:{serve_pages(folder)}"
        service, layers = start_service(pathlib.Path(program).resolve(), folder, origin)
        try:
            for layer, expected in SAID.items():
                with opened(f"{origin}/map.html?{urllib.parse.urlencode({'layer': f'{layers}{layer}'})}", folder):
                    said = Pages.said.get(timeout=SECONDS)
                if not said.endswith(expected):
                    sys.exit(f"Of {layer} the page says: {said}")
            with opened(f"{origin}/map.html?{urllib.parse.urlencode({'layer': f'{layers}/90', 'click': 1})}", folder):
                deadline = time.monotonic() + SECONDS
                while not (found := find_kiosk(f"{layers}/90")) and time.monotonic() < deadline:
                    time.sleep(0.2)
        finally:
            service.terminate()
            service.wait()
    if not found:
        sys.exit("The click added no place.")
    x, y = found[0]["geometry"]["coordinates"]
    if abs(x - 9.9945) > 1e-6 or abs(y - 53.1495) > 1e-6:
        sys.exit(f"The place lies at {x}, {y}.")


if __name__ == "__main__":
    main(*sys.argv[1:])
