// Listens by the Mac's own recogniser, and says what it hears: one JSON object a line. `macos-helper.ts` opens it, and talks
// to it by files.
import AVFoundation
import CoreGraphics
import Speech

let modifiers: [String: UInt64] = ["control": 0x40000, "option": 0x80000, "shift": 0x20000, "command": 0x100000]

func argument(_ name: String) -> String? {
  let all = CommandLine.arguments
  guard let at = all.firstIndex(of: name), at + 1 < all.count else { return nil }
  return all[at + 1]
}

func say(_ line: [String: Any]) {
  guard let data = try? JSONSerialization.data(withJSONObject: line) else { return }
  FileHandle.standardOutput.write(data + Data([10]))
}

func fail(_ code: String) -> Never {
  say(["error": code])
  exit(1)
}

/// Whether any of these keys isn't held. Nothing where one of them has no such name.
func isReleased(_ names: String, _ flags: UInt64) -> Bool? {
  let bits = names.split(separator: ",").map { modifiers[String($0)] }
  if bits.contains(nil) { return nil }
  return bits.contains { flags & $0! == 0 }
}

if let names = argument("--release-check") {
  guard let released = isReleased(names, CommandLine.arguments.last.flatMap(UInt64.init) ?? 0) else { fail("bad-modifiers") }
  say(["released": released])
  exit(0)
}

/// Nothing ever comes by this pipe. Once the app is gone, it has an end.
let lifeline = argument("--lifeline-file").map { open($0, O_RDONLY | O_NONBLOCK) }
func endWithApp() {
  var byte: UInt8 = 0
  guard let lifeline = lifeline, read(lifeline, &byte, 1) == 0 else { return }
  // Nobody else takes away what was heard.
  let folder = URL(fileURLWithPath: argument("--lifeline-file")!).deletingLastPathComponent()
  try? FileManager.default.removeItem(at: folder)
  exit(0)
}
// Before the system would ask the person for a permission that nobody needs any more.
endWithApp()

final class Listener {
  let engine = AVAudioEngine()
  let request = SFSpeechAudioBufferRecognitionRequest()
  let endpoint = argument("--endpoint-ms").flatMap(Double.init).map { $0 / 1000 }
  var recognizer: SFSpeechRecognizer?
  var task: SFSpeechRecognitionTask?
  var text = ""
  var changed = Date()
  var finishing: Date?

  func start() {
    recognizer = SFSpeechRecognizer(locale: Locale(identifier: Locale.preferredLanguages.first ?? "en-US")) ?? SFSpeechRecognizer()
    guard let recognizer = recognizer, recognizer.isAvailable else { fail("recognizer-unavailable") }
    request.shouldReportPartialResults = true
    request.requiresOnDeviceRecognition = recognizer.supportsOnDeviceRecognition
    let input = engine.inputNode
    let format = input.outputFormat(forBus: 0)
    guard format.sampleRate > 0, format.channelCount > 0 else { fail("mic-failed") }
    input.installTap(onBus: 0, bufferSize: 1024, format: format) { [request] buffer, _ in request.append(buffer) }
    do { try engine.start() } catch { fail("mic-failed") }
    task = recognizer.recognitionTask(with: request) { result, error in
      DispatchQueue.main.async { self.hear(result, error as NSError?) }
    }
  }

  func hear(_ result: SFSpeechRecognitionResult?, _ error: NSError?) {
    if let result = result {
      let heard = result.bestTranscription.formattedString
      if heard != text { changed = Date() }
      text = heard
      if result.isFinal { end() }
      var line: [String: Any] = ["partial": true, "text": text]
      // The recogniser has closed this stretch of speech, and begins anew with the next.
      if let about = result.speechRecognitionMetadata {
        line["utteranceFinal"] = true
        line["speechStart"] = about.speechStartTimestamp
      }
      say(line)
    } else if let error = error {
      if finishing != nil { end() }
      fail(error.domain == "kLSRErrorDomain" && error.code == 201 ? "dictation-disabled" : "recognition-error")
    }
  }

  /// Several times a second.
  func look() {
    let isThere = { (name: String) in argument(name).map { FileManager.default.fileExists(atPath: $0) } ?? false }
    endWithApp()
    if isThere("--stop-file") { exit(0) }
    if let since = finishing {
      // The recogniser may have nothing more to say.
      if Date().timeIntervalSince(since) > 3 { end() }
      return
    }
    let flags = CGEventSource.flagsState(.combinedSessionState).rawValue
    let isLetGo = argument("--finish-on-release").flatMap { isReleased($0, flags) } ?? false
    let isQuiet = endpoint.map { !text.isEmpty && Date().timeIntervalSince(changed) >= $0 } ?? false
    if isLetGo || isQuiet || isThere("--finish-file") { finish() }
  }

  func finish() {
    // While the person is asked for a permission, nobody listens.
    guard task != nil else { end() }
    finishing = Date()
    engine.stop()
    engine.inputNode.removeTap(onBus: 0)
    request.endAudio()
  }

  func end() -> Never {
    say(["partial": false, "text": text])
    exit(0)
  }
}

let listener = Listener()
SFSpeechRecognizer.requestAuthorization { speech in
  AVCaptureDevice.requestAccess(for: .audio) { microphone in
    DispatchQueue.main.async {
      guard speech == .authorized, microphone else { fail("speech-not-authorized") }
      listener.start()
    }
  }
}
let looks = Timer.scheduledTimer(withTimeInterval: 0.03, repeats: true) { _ in listener.look() }
RunLoop.main.run()
