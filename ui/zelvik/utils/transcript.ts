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
export const timestamp = (milliseconds: number) => new Date(Math.max(milliseconds, 0)).toISOString().slice(11, 19)
export const missingText = '(This part could not be transcribed.)'

/** Adds the event's line in the order of time. Ignores events without one, and replays of a known line. */
export function addTranscriptLine(lines: TranscriptLine[], event: TranscribeEvent) {
  const { Type, State, Channel: channel = '', StartMs: start, Text: text = null } = event
  if (Type !== 'segment' && State !== 'segment-error' && State !== 'overrun') return
  let index = lines.length
  while (index > 0 && lines[index - 1]!.start >= start) index--
  for (; lines[index]?.start === start; index++) {
    if (lines[index]!.channel === channel) return
  }
  lines.splice(index, 0, { channel, start, text })
}

/** One paragraph for each line. */
export const transcriptText = (lines: TranscriptLine[]) =>
  lines
    .map(({ channel, start, text }) => `${timestamp(start)} ${channelName(channel)}: ${text ?? missingText}`)
    .join('\n\n')
