// The event streams of running runs. Besides the output they bring the requests that a tool waits for, which can't be
// seen in any other way.

import { shallowReactive } from 'vue'
import { outputOf } from './runOutput'
import { beginFrames, receiveFrame } from '../build/buildFrames'
import { fetchBridge } from '../useBridge'
import { chooseStreams } from '../../utils/code/streams'
import { keyOf, type CodeRun, type HeldRequest } from '../../utils/code/runs'
import { MAX_STREAMS, openStreams, readEventStream } from '../../utils/eventStream'

const MAX_RUN_STREAMS = 2 // leaves one for an answer of the chat
const REPLAY_MS = 1_000
const QUEUED_FRAMES = 256 // a client that falls further behind misses frames
const QUIET_MS = 3_000

/** By the key of the run. */
export const heldRequests = shallowReactive(new Map<string, HeldRequest[]>())

export function removeHeldRequest(key: string, id: string) {
  const others = heldRequests.get(key)?.filter(({ reqId }) => reqId !== id)
  if (others) heldRequests.set(key, others)
}

const streams = new Map<string, RunStream>()
const lastFollowed = new Map<string, number>()

/** Chooses the runs to follow. Call it every few seconds. `onEnd` is called when a stream has ended by itself. */
export function updateStreams(running: CodeRun[], shown: string, onEnd: () => void) {
  const byKey = new Map(running.map((run) => [keyOf(run), run]))
  for (const key of heldRequests.keys()) if (!byKey.has(key)) heldRequests.delete(key)

  const free = MAX_STREAMS - (openStreams() - streams.size)
  const chosen = chooseStreams([...byKey.keys()], shown, Math.min(Math.max(free, 1), MAX_RUN_STREAMS), lastFollowed)
  for (const [key, stream] of streams) if (!chosen.includes(key) || stream.mayHaveGaps) stream.close()
  for (const key of chosen) {
    lastFollowed.set(key, Date.now())
    if (streams.has(key)) continue
    const stream = new RunStream(byKey.get(key)!)
    streams.set(key, stream)
    void stream.ended.then(() => {
      if (streams.get(key) !== stream) return // closed
      streams.delete(key)
      onEnd()
    })
  }
}

/** Reads the whole output of a run that has ended, if the bridge still has it. */
export const readOutput = (run: CodeRun) => new RunStream(run).ended

class RunStream {
  readonly ended: Promise<void>
  private readonly key: string
  private readonly connection = new AbortController()
  private readonly requests = new Set<string>()
  private frames = 0
  private lastFrameAt = 0

  constructor(private readonly run: CodeRun) {
    this.key = keyOf(run)
    this.ended = this.read()
  }

  close() {
    streams.delete(this.key)
    this.connection.abort()
  }

  get mayHaveGaps() {
    return this.frames > QUEUED_FRAMES && Date.now() - this.lastFrameAt > QUIET_MS
  }

  private async read() {
    const output = outputOf(this.run)
    let replay: ReturnType<typeof setTimeout> | undefined
    try {
      const path = `/code-agent/attach?runId=${this.run.id}`
      const response = await fetchBridge(path, { signal: this.connection.signal })
      output.beginStream()
      beginFrames(this.run)
      replay = setTimeout(() => this.dropResolvedRequests(), REPLAY_MS)
      for await (const frame of readEventStream(response)) {
        this.frames++
        this.lastFrameAt = Date.now()
        if (frame.event === 'permission_request') {
          this.hold(JSON.parse(frame.data))
          continue
        }
        output.receive(frame)
        receiveFrame(this.run, frame)
      }
    } catch {
      // The next update opens another one.
    }
    clearTimeout(replay)
    output.endStream()
  }

  private hold(request: HeldRequest) {
    this.requests.add(request.reqId)
    const held = heldRequests.get(this.key) ?? []
    if (!held.some(({ reqId }) => reqId === request.reqId)) heldRequests.set(this.key, [...held, request])
  }

  // A stream begins with the requests that are still held. Others were answered elsewhere or given up.
  private dropResolvedRequests() {
    for (const { reqId } of heldRequests.get(this.key) ?? [])
      if (!this.requests.has(reqId)) removeHeldRequest(this.key, reqId)
  }
}
