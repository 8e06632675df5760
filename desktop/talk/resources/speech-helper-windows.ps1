# Listens by the speech recogniser that comes with Windows, and says what it hears: one JSON object a line. "finish" on
# standard input has it say the rest and end. When that input ends, so does this.
param([int]$EndpointMs = 0)
$ErrorActionPreference = 'Stop'

$output = New-Object System.IO.StreamWriter([Console]::OpenStandardOutput(), (New-Object System.Text.UTF8Encoding($false)))
$output.AutoFlush = $true
$output.NewLine = "`n"

function Write-Line([System.Collections.IDictionary]$line) {
  $output.WriteLine((ConvertTo-Json -Compress -InputObject $line))
}
function Write-Heard([string]$text, [bool]$partial = $true) {
  Write-Line ([ordered]@{ partial = $partial; text = $text })
}
function Join-Text([string]$first, [string]$second) {
  if ($first -and $second) { "$first $second" } else { "$first$second" }
}
function Stop-With([string]$code) {
  Write-Line @{ error = $code }
  exit 1
}

try { Add-Type -AssemblyName System.Speech } catch { Stop-With 'speech-unavailable' }
# Where there is none, as for languages that only the newer speech knows, listing them fails.
try { $installed = @([System.Speech.Recognition.SpeechRecognitionEngine]::InstalledRecognizers()) } catch { $installed = @() }

$language = Get-UICulture
$chosen = $installed | Where-Object { $_.Culture.Name -eq $language.Name } | Select-Object -First 1
if (-not $chosen) {
  $chosen = $installed |
    Where-Object { $_.Culture.TwoLetterISOLanguageName -eq $language.TwoLetterISOLanguageName } |
    Select-Object -First 1
}
if (-not $chosen) {
  $newer = Join-Path $PSScriptRoot 'speech-helper-onecore.ps1'
  if (Test-Path -LiteralPath $newer) {
    try { $null = & $newer -EndpointMs $EndpointMs } catch { Stop-With 'helper-exited' }
    # 3: it can't listen here.
    if ($LASTEXITCODE -ne 3) { exit $LASTEXITCODE }
  }
  if ($installed.Count -eq 0) { Stop-With 'speech-language-missing' }
  $chosen = $installed[0]
}

try {
  $engine = New-Object System.Speech.Recognition.SpeechRecognitionEngine($chosen)
  $engine.LoadGrammar((New-Object System.Speech.Recognition.DictationGrammar))
  $engine.SetInputToDefaultAudioDevice()
} catch { Stop-With 'helper-start-failed' }
Register-ObjectEvent $engine SpeechHypothesized -SourceIdentifier hypothesis
Register-ObjectEvent $engine SpeechRecognized -SourceIdentifier phrase
Register-ObjectEvent $engine RecognizeCompleted -SourceIdentifier end

# The console's own reader would wait for a line, whatever it is asked.
$commands = New-Object System.IO.StreamReader([Console]::OpenStandardInput())
$command = $commands.ReadLineAsync()
$committed = ''
$shown = ''
$unchanged = [System.Diagnostics.Stopwatch]::StartNew()
$finishing = $false
$engine.RecognizeAsync([System.Speech.Recognition.RecognizeMode]::Multiple)

while ($true) {
  foreach ($news in @(Get-Event)) {
    Remove-Event -EventIdentifier $news.EventIdentifier
    $about = $news.SourceEventArgs
    switch ($news.SourceIdentifier) {
      'hypothesis' {
        $text = Join-Text $committed $about.Result.Text
        if ($text -cne $shown) {
          $shown = $text
          $unchanged.Restart()
          Write-Heard $shown
        }
      }
      'phrase' {
        $committed = Join-Text $committed $about.Result.Text
        $shown = $committed
        $unchanged.Restart()
        Write-Heard $shown
      }
      'end' {
        if ($about.Error) { Stop-With 'helper-exited' }
        Write-Heard $committed $false
        exit 0
      }
    }
  }
  if (-not $finishing -and $command.IsCompleted) {
    if ($command.IsFaulted -or $null -eq $command.Result) {
      $engine.RecognizeAsyncCancel()
      exit 0
    }
    if ($command.Result.Trim() -ceq 'finish') {
      $finishing = $true
      $engine.RecognizeAsyncStop()
    } else { $command = $commands.ReadLineAsync() }
  }
  if (-not $finishing -and $EndpointMs -gt 0 -and $shown -and $unchanged.ElapsedMilliseconds -ge $EndpointMs) {
    $finishing = $true
    $engine.RecognizeAsyncStop()
  }
  Start-Sleep -Milliseconds 50
}
