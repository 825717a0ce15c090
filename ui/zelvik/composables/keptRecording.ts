// What the pages keep of the recording in the engine's database. Each line of the transcript has a key of its own, so
// that a new one doesn't write the whole transcript of a long meeting again.

import { ref } from 'vue'
import { Database } from '../utils/database'
import type { UserError } from '../utils/errors'
import { readStored } from '../utils/storage'
import type { TranscriptLine } from '../utils/transcript'
import { sleep } from './useBridge'
import type { Recording, Session, Transcript } from './useRecording'

const STATE_KEY = 'recording' // earlier versions kept everything under it, in localStorage
const RETRY_DELAY_MS = 5000

const database = new Database<unknown>('recording', 'recording')
const linesPrefix = (transcript?: Transcript) => `line:${transcript?.startedAt}:`
const lineEntry = (transcript: Transcript, line: TranscriptLine): [string, TranscriptLine] => [
  `${linesPrefix(transcript)}${line.channel}:${line.start}`,
  { ...line },
]
/** Everything but the transcript's lines. */
const stateEntry = ({ sources, sessions, transcript }: Recording): [string, Recording] => [
  STATE_KEY,
  JSON.parse(JSON.stringify({ sources, sessions, transcript: transcript && { ...transcript, lines: [] } })),
]

/** Set while the recording can't be kept. */
export const storageError = ref<UserError>()

const failed = (reason: unknown): UserError => ({
  text: 'The transcript cannot be stored on this computer.',
  advice: 'It is lost when Zelvik closes, so copy it or save it as a document. The disk may be full.',
  detail: String(reason),
})

let loaded = false

/** Undefined if there is none, or if the database can't be read; then nothing in it is changed. */
export async function loadRecording(): Promise<Recording | undefined> {
  const earlier = readStored<(Recording & { session?: Session }) | undefined>(STATE_KEY, undefined)
  if (earlier?.transcript) {
    loaded = true
    return takeOver(earlier)
  }
  try {
    const state = (await database.get(STATE_KEY)) as Recording | undefined
    if (state?.transcript) {
      const lines = (await database.all(linesPrefix(state.transcript))) as TranscriptLine[]
      state.transcript.lines = lines.sort((a, b) => a.start - b.start)
    }
    loaded = true
    return state ?? (earlier && takeOver(earlier)) // an earlier version that was used in between knows no transcript
  } catch (reason) {
    storageError.value = failed(reason)
  }
}

function takeOver({ sources, session, transcript }: Recording & { session?: Session }): Recording {
  const sessions = session && transcript ? [{ ...session, startedAt: transcript.startedAt, offset: 0 }] : []
  const recording = { sources, sessions, transcript }
  const lines = transcript?.lines.map((line) => lineEntry(transcript, line)) ?? []
  void write([stateEntry(recording), ...lines])
  return recording
}

export const keepState = (recording: Recording) => write([stateEntry(recording)])
export const keepLine = (transcript: Transcript, line: TranscriptLine) => write([lineEntry(transcript, line)])

const unwritten = new Map<string, unknown>()
let writing = false

/** What changes during a write goes into the next one. Nothing is given up after a failure. */
async function write(changes: [string, unknown][]) {
  if (!loaded) return
  for (const [key, value] of changes) unwritten.set(key, value)
  if (writing) return
  writing = true
  while (unwritten.size) {
    const batch = new Map(unwritten)
    try {
      await database.write(Object.fromEntries(batch))
      if (batch.has(STATE_KEY)) await deleteOtherLines((batch.get(STATE_KEY) as Recording).transcript)
      for (const [key, value] of batch) if (unwritten.get(key) === value) unwritten.delete(key)
      localStorage.removeItem(STATE_KEY)
      storageError.value = undefined
    } catch (reason) {
      storageError.value = failed(reason)
      await sleep(RETRY_DELAY_MS)
    }
  }
  writing = false
}

async function deleteOtherLines(transcript?: Transcript) {
  const prefix = linesPrefix(transcript)
  const others = (await database.keys('line:')).filter((key) => !key.startsWith(prefix))
  if (others.length) await database.remove(others)
}
