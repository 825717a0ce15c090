import { expect, test } from 'vitest'
import { addTranscriptLine, transcriptText, type TranscribeEvent, type TranscriptLine } from './transcript'

test('lines are ordered by time, gaps are marked, and a replay adds nothing', () => {
  const events: TranscribeEvent[] = [
    { Type: 'status', State: 'transcribing', Channel: 'mic', StartMs: 0 },
    { Type: 'segment', Channel: 'mic', StartMs: 0, Text: 'Hello.' },
    { Type: 'segment', Channel: 'mic', StartMs: 3_725_000, Text: 'Bye.' },
    { Type: 'status', State: 'overrun', Channel: 'system', StartMs: 8000 },
    { Type: 'segment', Channel: 'system', StartMs: 0, Text: 'Hi.' },
    { Type: 'status', State: 'segment-error', Channel: 'mic', StartMs: 9000 },
    { Type: 'done', StartMs: 0 },
  ]
  const lines: TranscriptLine[] = []
  for (const event of [...events, ...events]) addTranscriptLine(lines, event)
  expect(transcriptText(lines).split('\n\n')).toEqual([
    '00:00:00 Microphone: Hello.',
    '00:00:00 System sound: Hi.',
    '00:00:08 System sound: (This part could not be transcribed.)',
    '00:00:09 Microphone: (This part could not be transcribed.)',
    '01:02:05 Microphone: Bye.',
  ])
})
