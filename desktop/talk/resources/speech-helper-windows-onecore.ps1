# Listens by the newer speech of Windows, for languages that the older one doesn't know. `speech-helper.ps1` runs it, and has
# its functions. It exits with 3, without a word, where it can't listen: Windows refuses it while online speech is off.
param([int]$EndpointMs = 0)
$ErrorActionPreference = 'Stop'

try {
  Add-Type -AssemblyName System.Runtime.WindowsRuntime
  $speech = [Windows.Media.SpeechRecognition.SpeechRecognizer, Windows.Media.SpeechRecognition, ContentType = WindowsRuntime]
  $session = [Windows.Media.SpeechRecognition.SpeechContinuousRecognitionSession, Windows.Media.SpeechRecognition, ContentType = WindowsRuntime]
  $compiled = [Windows.Media.SpeechRecognition.SpeechRecognitionCompilationResult, Windows.Media.SpeechRecognition, ContentType = WindowsRuntime]
  $null = [Windows.Globalization.Language, Windows.Globalization, ContentType = WindowsRuntime]
  # Windows tells its news on threads of its own, where no script can run.
  Add-Type -TypeDefinition @'
public sealed class SpeechNews {
  public readonly System.Collections.Concurrent.ConcurrentQueue<object> Queue =
    new System.Collections.Concurrent.ConcurrentQueue<object>();
  public void Take(object sender, object news) { Queue.Enqueue(news); }
}
'@
} catch { exit 3 }

$asTasks = [System.WindowsRuntimeSystemExtensions].GetMethods() |
  Where-Object { $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 }
function Wait-For($work, [Type]$answer) {
  $kind = if ($answer) { 'IAsyncOperation`1' } else { 'IAsyncAction' }
  $asTask = $asTasks | Where-Object { $_.GetParameters()[0].ParameterType.Name -eq $kind } | Select-Object -First 1
  if ($answer) { $asTask = $asTask.MakeGenericMethod($answer) }
  $task = $asTask.Invoke($null, @($work))
  $task.Wait()
  if ($answer) { $task.Result }
}

$news = New-Object SpeechNews
$listeners = New-Object System.Collections.ArrayList
function Add-Listener([Type]$type, $source, [string]$name) {
  $add = $type.GetMethod("add_$name")
  $handler = [Delegate]::CreateDelegate($add.GetParameters()[0].ParameterType, $news, 'Take')
  $token = $add.Invoke($source, @($handler))
  $null = $listeners.Add(@{ remove = $type.GetMethod("remove_$name"); source = $source; token = $token })
}

$recognizer = $null
try {
  $language = (Get-UICulture).Name
  $known = @($speech::SupportedTopicLanguages)
  $chosen = $known | Where-Object { $_.LanguageTag -eq $language } | Select-Object -First 1
  if (-not $chosen) {
    $base = $language.Split('-')[0]
    $chosen = $known | Where-Object { $_.LanguageTag.Split('-')[0] -eq $base } | Select-Object -First 1
  }
  if (-not $chosen) { throw 'no such language' }
  $recognizer = New-Object Windows.Media.SpeechRecognition.SpeechRecognizer($chosen)
  if ((Wait-For $recognizer.CompileConstraintsAsync() $compiled).Status -ne 'Success') { throw 'no grammar' }
  $listening = $recognizer.ContinuousRecognitionSession
  # Being quiet ends no dictation.
  $listening.AutoStopSilenceTimeout = [TimeSpan]::FromMinutes(10)
  Add-Listener $speech $recognizer 'HypothesisGenerated'
  Add-Listener $session $listening 'ResultGenerated'
  Add-Listener $session $listening 'Completed'
  Wait-For $listening.StartAsync()
} catch {
  foreach ($each in $listeners) { $null = $each.remove.Invoke($each.source, @($each.token)) }
  if ($recognizer) { $recognizer.Dispose() }
  exit 3
}

$commands = New-Object System.IO.StreamReader([Console]::OpenStandardInput())
$command = $commands.ReadLineAsync()
$committed = ''
$shown = ''
$unchanged = [System.Diagnostics.Stopwatch]::StartNew()
$finishing = $null

try {
  while ($true) {
    $about = $null
    while ($news.Queue.TryDequeue([ref]$about)) {
      switch ($about.GetType().Name) {
        'SpeechRecognitionHypothesisGeneratedEventArgs' {
          $text = Join-Text $committed $about.Hypothesis.Text
          if ($text -cne $shown) {
            $shown = $text
            $unchanged.Restart()
            Write-Heard $shown
          }
        }
        'SpeechContinuousRecognitionResultGeneratedEventArgs' {
          if ($about.Result.Status -eq 'Success') { $committed = Join-Text $committed $about.Result.Text }
          $shown = $committed
          $unchanged.Restart()
          Write-Heard $shown
        }
        'SpeechContinuousRecognitionCompletedEventArgs' {
          if ($about.Status -notin 'Success', 'TimeoutExceeded') { Stop-With 'helper-exited' }
          Write-Heard $committed $false
          exit 0
        }
      }
    }
    if (-not $finishing -and $command.IsCompleted) {
      if ($command.IsFaulted -or $null -eq $command.Result) {
        $null = $listening.CancelAsync()
        exit 0
      }
      if ($command.Result.Trim() -ceq 'finish') {
        $finishing = [System.Diagnostics.Stopwatch]::StartNew()
        $null = $listening.StopAsync()
      } else { $command = $commands.ReadLineAsync() }
    }
    if (-not $finishing -and $EndpointMs -gt 0 -and $shown -and $unchanged.ElapsedMilliseconds -ge $EndpointMs) {
      $finishing = [System.Diagnostics.Stopwatch]::StartNew()
      $null = $listening.StopAsync()
    }
    # Windows may never say that it has stopped.
    if ($finishing -and $finishing.ElapsedMilliseconds -ge 5000) {
      Write-Heard $committed $false
      exit 0
    }
    Start-Sleep -Milliseconds 50
  }
} catch { Stop-With 'helper-exited' }
