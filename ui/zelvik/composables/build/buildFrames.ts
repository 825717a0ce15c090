// The frames that a build has sent about its steps. Each stream repeats them, but only until the build has ended, was
// resumed, or the bridge has stopped. So they are kept.

import { shallowReactive } from 'vue'
import type { EventSourceMessage } from 'eventsource-parser'
import { keepFrames, keptFramesOf } from '../code/keptRuns'
import { isBuildFrame, withoutRepeated, type BuildFrame } from '../../utils/build/iterations'
import { isBuild, keyOf, type CodeRun } from '../../utils/code/runs'

interface KeptFrames {
  all: BuildFrame[]
  loaded: Promise<void>
  hasNews: boolean
  saving: boolean
}

const builds = new Map<string, KeptFrames>()

function open(run: CodeRun): KeptFrames {
  const key = keyOf(run)
  if (!builds.has(key)) {
    const all = shallowReactive<BuildFrame[]>([])
    const loaded = keptFramesOf(run)
      .then((kept) => void all.unshift(...kept))
      .catch(() => {}) // then only this window has them
    builds.set(key, { all, loaded, hasNews: false, saving: false })
  }
  return builds.get(key)!
}

/** Reactive. */
export const framesOf = (run: CodeRun) => open(run).all

/** Call it when a stream of /code-agent/attach begins. */
export function beginFrames(run: CodeRun) {
  if (!isBuild(run)) return
  const frames = framesOf(run)
  frames.splice(0, frames.length, ...withoutRepeated(frames), { type: 'attached' })
}

/** Called with each frame of the stream. */
export function receiveFrame(run: CodeRun, { event, data }: EventSourceMessage) {
  if (!isBuild(run) || event || data === '[DONE]') return
  const frame = JSON.parse(data)
  if (!isBuildFrame(frame)) return
  open(run).all.push(frame)
  void save(run)
}

async function save(run: CodeRun) {
  const frames = open(run)
  frames.hasNews = true
  if (frames.saving) return
  frames.saving = true
  await frames.loaded
  while (frames.hasNews) {
    frames.hasNews = false
    await keepFrames(run, [...frames.all]).catch(() => {})
  }
  frames.saving = false
}
