// The lines of a live transcription.

export interface TranscriptLine {
  channel: string
  /** Milliseconds from the start of the recording. */
  start: number
  /** Null for a segment that could not be transcribed. */
  text: string | null
}

export interface TranscribeEvent {
  Type: 'status' | 'segment' | 'done'
  State?: string
  Channel?: string
  StartMs: number
  Text?: string
}

const channelNames: Record<string, string> = { mic: 'Microphone', system: 'System sound' }

export const channelName = (channel: string) => channelNames[channel] ?? channel

export function timestamp(milliseconds: number) {
  const seconds = Math.max(Math.floor(milliseconds / 1000), 0)
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':')
}

export const missingText = '(This part could not be transcribed.)'

/** Adds the event's line in the order of time, and returns it. Ignores events without one, and replays of a known line. */
export function addTranscriptLine(lines: TranscriptLine[], event: TranscribeEvent): TranscriptLine | undefined {
  const { Type, State, Channel: channel = '', StartMs: start, Text: text = null } = event
  if (Type !== 'segment' && State !== 'segment-error' && State !== 'overrun') return
  let index = lines.length
  while (index > 0 && lines[index - 1]!.start >= start) index--
  for (; lines[index]?.start === start; index++) {
    if (lines[index]!.channel === channel) return
  }
  const line = { channel, start, text }
  lines.splice(index, 0, line)
  return line
}

/** One paragraph for each line. */
export const transcriptText = (lines: TranscriptLine[]) =>
  lines
    .map(({ channel, start, text }) => `${timestamp(start)} ${channelName(channel)}: ${text ?? missingText}`)
    .join('\n\n')
