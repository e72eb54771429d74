/*
 * Writes log entries as lines of JSON to a sink or to standard error. The public functions end in
 * WriteEntry, which checks the level, masks secrets, quotes the texts and then hands over the line
 * under one lock. Console drops lines rather than wait for a reader and later reports how many.
 * Failures while logging are swallowed, because the work that is logged must go on.
 */
#include "base/log.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <mutex>
#include <optional>

#include "base/deadline.h"
#include "base/errors.h"
#include "base/time.h"
#include "com/error_info.h"

namespace kelvo {

namespace {

std::atomic<int32_t> g_level{kLogNotable};
std::atomic<bool> g_runningInServer{false};

// Standard error, without waiting for a reader who has stopped: `less` does so after a page, and everybody would wait.
class Console {
 public:
  // Regular files need no polling. Pipes and terminals are opened anew without blocking; for other
  // kinds, or when that fails, the inherited descriptor stays and is polled before each write.
  Console() {
    struct stat facts{};
    if (fstat(STDERR_FILENO, &facts) != 0) return;
    m_mayWait = !S_ISREG(facts.st_mode);
    if (!S_ISFIFO(facts.st_mode) && !S_ISCHR(facts.st_mode)) return;
    // Opened anew, so that the flag is not set for the other programs of the terminal.
    const int own = open("/proc/self/fd/2", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    if (own < 0) return;
    m_file = own;
    m_mayWait = false;
  }

  void Write(std::string_view line) {
    // The notice goes first, so it stands where the lines are missing. If three were dropped and
    // the notice fails too, the present line is given up and the count becomes 4. A line that was
    // cut off midway is ended by a newline before it.
    if (m_dropped > 0) {
      const String notice = Format(
          R"(%s{"time":"%sZ","level":%d,"method":"Log","code":0,"text":"%d lines were dropped: nobody read them."})",
          m_isInLine ? "\n" : "", IsoText(Now(), IsoParts::dateTime), kLogDegraded, m_dropped);
      m_dropped = WriteWhole(notice + "\n") ? 0 : m_dropped + 1;
      if (m_dropped > 0) return;
    }
    if (!WriteWhole(line)) ++m_dropped;
  }

 private:
  // False when the reader takes no more.
  bool WriteWhole(std::string_view text) {
    while (!text.empty()) {
      // So many bytes are taken without waiting, if any.
      const size_t size = m_mayWait ? std::min<size_t>(text.size(), PIPE_BUF) : text.size();
      pollfd writable{m_file, POLLOUT, 0};
      // A timeout of 0 asks without waiting. Not ready counts as 0 bytes written and ends the
      // attempt, as does an error other than an interruption.
      const bool isReady = !m_mayWait || poll(&writable, 1, 0) > 0;
      const ssize_t written = isReady ? write(m_file, text.data(), size) : 0;
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      text.remove_prefix(static_cast<size_t>(written));
      // Remembers whether the output now stands in the middle of a line.
      m_isInLine = !text.empty();
    }
    return true;
  }

  int m_file = STDERR_FILENO;
  bool m_mayWait = true;
  int64_t m_dropped = 0;
  bool m_isInLine = false;
};

// The mutex guards the sink and the console, including its count of dropped lines.
struct Output {
  std::mutex mutex;
  std::function<void(std::string_view)> sink;
  Console console;
};

// Never destroyed: a worker may still log while the program exits.
Output& TheOutput() {
  static Output* output = new Output;
  return *output;
}

// The length of the secret's name that `text` begins with, or 0.
size_t SecretNameLength(std::string_view text) {
  // Asked for each letter of each line.
  if (!text.starts_with('t') && !text.starts_with('T') && !text.starts_with('p') && !text.starts_with('P')) return 0;
  for (const std::string_view name : {"token", "password", "pwd"}) {
    if (EqualAsciiNoCase(text.substr(0, name.size()), name)) return name.size();
  }
  return 0;
}

// Where the value behind such a name begins and ends: in token=x, "token": "x y", pwd x, passwordHash=x, token%3Dx.
std::pair<size_t, size_t> SecretValue(std::string_view text, size_t behindName) {
  constexpr std::string_view kNameLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";
  const auto orEnd = [&](size_t found) { return std::min(found, text.size()); };
  // The rest of a longer name is skipped: in passwordHash=x the search begins behind "password",
  // and the name ends before "=".
  const size_t nameEnd = orEnd(text.find_first_not_of(kNameLetters, behindName));
  const size_t start = orEnd(text.find_first_not_of(" \t=:\"'\\", nameEnd));
  // In token="x y" the name ends at 5, the value starts at 7 behind a quote and ends at 10, before
  // the closing one. In token%3Dx no separator follows the name, so all of "%3Dx" is the value.
  if (start == nameEnd || (text[start - 1] != '"' && text[start - 1] != '\'')) {
    return {start, orEnd(text.find_first_of(" \t\r\n&;", start))};
  }
  // A backslash takes the next character with it, so an escaped quote does not end the value. This
  // may step beyond the end, hence the limit below.
  size_t end = start;
  while (end < text.size() && text[end] != text[start - 1]) end += text[end] == '\\' ? 2 : 1;
  return {start, orEnd(end)};
}

// `copied` marks how far the input has been dealt with. "token=abc done" gives "token=", then
// "***", and the rest is appended at the end. Names are found inside other words too, so "5 tokens
// used" becomes "5 tokens ***".
String MaskSecrets(std::string_view text) {
  String masked;
  size_t copied = 0;
  for (size_t position = 0; position < text.size();) {
    const size_t nameLength = SecretNameLength(text.substr(position));
    if (nameLength == 0) {
      ++position;
      continue;
    }
    const auto [start, end] = SecretValue(text, position + nameLength);
    masked += text.substr(copied, start - copied);
    if (end > start) masked += "***";
    // In "token password=x" the masked word is itself a name, whose value must not slip through.
    const bool nameAgain = SecretNameLength(text.substr(start)) > 0;
    // In "token password x" the first value ends at 14, that of "password" at 16; going on from 16
    // leaves "token ***".
    position = copied = nameAgain ? std::max(end, SecretValue(text, start).second) : end;
  }
  return masked.append(text, copied);
}

String JsonText(std::string_view text) {
  const bool isUtf8 = IsUtf8(text);
  String quoted = "\"";
  while (!text.empty()) {
    const auto special =
        std::ranges::find_if(text, [](unsigned char c) { return c < 0x20 || c >= 0x7F || c == '"' || c == '\\'; });
    quoted.append(text.begin(), special);
    if (special == text.end()) break;
    const unsigned char c = *special;
    text = {special + 1, text.end()};
    if (c == '"' || c == '\\') {
      quoted += {'\\', static_cast<char>(c)};
    } else if (c == '\n') {
      quoted += "\\n";
    } else if (c < 0x20 || c == 0x7F || (c > 0x7F && !isUtf8)) {
      quoted += Format("\\u%04x", c);
    } else {
      quoted += static_cast<char>(c);
    }
  }
  return quoted + '"';
}

void WriteEntry(int32_t level, std::string_view method, int32_t code, std::optional<double> seconds,
                std::string_view text) noexcept {
  // A sink that logs would come back here on the same thread and wait for the mutex it already
  // holds; such entries are left out.
  static thread_local bool isWriting = false;
  // After the watch has called the work off, failures are expected and count as a summary.
  if (level == kLogFailure && IsCalledOff()) level = kLogSummary;
  if (!ServerLogger::WillLog(level) || isWriting) return;
  isWriting = true;
  try {
    String line =
        Format(R"({"time":"%sZ","level":%d,"method":%s,"code":%d,"text":%s)", IsoText(Now(), IsoParts::dateTime), level,
               JsonText(method), code, JsonText(MaskSecrets(text)));
    // The object is still open here; the thread number closes it.
    if (seconds) line += Format(R"(,"seconds":%.6f)", *seconds);
    static thread_local const pid_t thread = gettid();
    line += Format(R"(,"thread":%d})", thread);

    Output& output = TheOutput();
    // Taken when the line is complete, so threads wait for each other's output alone, not for the
    // formatting.
    const std::lock_guard lock(output.mutex);
    output.sink ? output.sink(line) : output.console.Write(line + '\n');
  } catch (const std::exception&) {
    // A lost line must not fail the request that it tells of.
  }
  isWriting = false;
}

}  // namespace

void SetLogLevel(int32_t level) noexcept { g_level = level; }

int32_t LogLevel() noexcept { return g_level.load(std::memory_order_relaxed); }

// Sinks run under the same lock, so after the return no thread is still in the old one. A sink
// must not call this itself.
void SetLogSink(std::function<void(std::string_view line)> sink) {
  const std::lock_guard lock(TheOutput().mutex);
  TheOutput().sink = std::move(sink);
}

void SetRunningInServer(bool running) noexcept { g_runningInServer = running; }

void ServerLogger::LogMessage(int32_t level, std::string_view method, int32_t code, std::string_view text) noexcept {
  WriteEntry(level, method, code, std::nullopt, text);
}

void ServerLogger::LogMessage(int32_t level, std::string_view method, int32_t code, double seconds,
                              std::string_view text) noexcept {
  WriteEntry(level, method, code, seconds, text);
}

bool ServerLogger::IsRunningInServer() noexcept { return g_runningInServer; }

ElapsedTimeLogger::~ElapsedTimeLogger() {
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - m_start;
  WriteEntry(m_level, m_method, m_code, elapsed.count(), m_text);
}

void LogEvent(int32_t type, std::string_view text, std::string_view title, int64_t milliseconds) noexcept {
  constexpr int32_t kAssertion = 1, kProfile = 2;
  // Type 1 is logged as a failure, 2 as a step, others as degraded. Negative milliseconds leave
  // the duration out, and 1500 gives 1.5 seconds.
  const int32_t level = type == kAssertion ? kLogFailure : type == kProfile ? kLogStep : kLogDegraded;
  const auto seconds = milliseconds < 0 ? std::nullopt : std::optional(static_cast<double>(milliseconds) / 1000);
  WriteEntry(level, title, type, seconds, text);
}

HRESULT LogFailure(HRESULT failure, std::string_view method, String* text) noexcept {
  // The caller gets a failure back even if it passed a success code.
  if (Succeeded(failure)) failure = E_FAIL;
  // Taken out for reading and set again below, so callers further up still find it. The words come
  // from it, else from the table of errors, else from the name and number of the code.
  std::optional<ErrorInfo> info = TakeErrorInfo();
  Ignore(Guarded([&] {
    String words = info ? ErrorInfoText(*info) : String();
    if (words.empty()) words = ErrorText(failure);
    if (words.empty()) words = Format("%s (0x%08X)", ErrorName(failure), failure);
    WriteEntry(kLogFailure, method, failure, std::nullopt, words);
    if (text) *text = std::move(words);
    return S_OK;
  }));
  if (info) SetErrorInfo(std::move(*info));
  return failure;
}

void LogOIDConversionError(int64_t id) noexcept {
  Ignore(Guarded([&] {
    const FormattingLogger logger(kLogFailure, "ObjectID", E_ID_TOO_LARGE);
    return logger.Log(S_OK, "The object id %d does not fit 32 bits.", id);
  }));
}

}  // namespace kelvo
