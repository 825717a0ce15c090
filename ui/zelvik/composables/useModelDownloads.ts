// Model downloads. The bridge downloads only while the request is open, so the requests live here and not in a page,
// and are sent again after a reload. One runs at a time, because each holds one of the few connections to the bridge.

import { reactive, watch } from 'vue'
import { describeError, type UserError } from '../utils/errors'
import { readEventStream } from '../utils/eventStream'
import { readStored, writeStored } from '../utils/storage'
import { fetchBridge, sleep } from './useBridge'
import { deleteModel, modelChanges } from './useModels'

/** One frame of the install stream. */
interface Progress {
  file: 'model' | 'mmproj'
  phase: 'downloading' | 'verifying' | 'done' | 'error'
  bytes: number
  total: number
  error?: string
}

export interface ModelDownload {
  id: string
  state: 'queued' | 'running' | 'stopped' | 'failed'
  file: Progress['file']
  bytes: number
  /** 0 or less while unknown. */
  total: number
  /** Bytes per second; undefined until it has been measured. */
  speed?: number
  error?: UserError
}

const STORAGE_KEY = 'model-downloads'
const ATTEMPTS = 3
const SPEED_WINDOW_SECONDS = 5

/** The unfinished downloads, in the order in which they were started. */
export const modelDownloads = reactive<ModelDownload[]>([])
let request: AbortController | undefined

export const findDownload = (id: string) => modelDownloads.find((download) => download.id === id)

/** Starts or continues a download. */
export function startDownload(id: string) {
  const download = findDownload(id)
  if (!download) modelDownloads.push({ id, state: 'queued', file: 'model', bytes: 0, total: 0 })
  else if (download.state !== 'running') Object.assign(download, { state: 'queued', error: undefined })
  void runQueue()
}

export function stopDownload(download: ModelDownload) {
  if (download.state === 'running') request?.abort()
  download.state = 'stopped'
}

/** Stops a download and forgets it. */
export function discardDownload(id: string) {
  const download = findDownload(id)
  if (!download) return
  stopDownload(download)
  modelDownloads.splice(modelDownloads.indexOf(download), 1)
}

/** Deletes a model, or what its unfinished download has left. */
export function removeModel(id: string) {
  discardDownload(id) // perhaps of its projector
  return deleteModel(id)
}

/** Continues the downloads of the previous page load and keeps them stored. For the main window only. */
export function restoreDownloads() {
  if (!request) modelDownloads.splice(0, Infinity, ...storedDownloads())
  watch(modelDownloads, () => writeStored(STORAGE_KEY, modelDownloads))
  void runQueue()
}

const storedDownloads = () =>
  readStored<ModelDownload[]>(STORAGE_KEY, []).map((download): ModelDownload =>
    download.state === 'running' ? { ...download, state: 'queued' } : download,
  )

async function runQueue() {
  const download = modelDownloads.find(({ state }) => state === 'queued')
  if (request || !download) return
  const { signal } = (request = new AbortController())
  Object.assign(download, { state: 'running', speed: undefined })
  try {
    await install(download, signal)
    if (modelDownloads.includes(download)) modelDownloads.splice(modelDownloads.indexOf(download), 1)
  } catch (reason) {
    if (!signal.aborted) Object.assign(download, { state: 'failed', error: describeError(reason) })
  }
  request = undefined
  modelChanges.value++
  void runQueue()
}

// The stream breaks when the bridge restarts or the page is being reloaded. Neither should end the download.
async function install(download: ModelDownload, signal: AbortSignal) {
  for (let attempt = 1; !(await requestInstall(download, signal)); attempt++) {
    signal.throwIfAborted()
    if (attempt === ATTEMPTS) throw new Error('the download was interrupted')
    await sleep(1000)
  }
}

/** Returns false if the stream ends early. */
async function requestInstall(download: ModelDownload, signal: AbortSignal): Promise<boolean> {
  const path = `/local-models/install/${encodeURIComponent(download.id)}`
  const response = await fetchBridge(path, { method: 'POST', signal, retry: true }) // repeating it resumes it
  let last: Progress | undefined
  const stopMeasuring = measureSpeed(download, () => last?.bytes)
  try {
    for await (const { data } of readEventStream(response)) {
      last = JSON.parse(data) as Progress
      if (last.bytes) Object.assign(download, { file: last.file, bytes: last.bytes, total: last.total })
    }
  } catch {
    // A broken connection counts as a stream that ends early.
  }
  stopMeasuring()
  if (last?.phase === 'error') throw new Error(last.error)
  // Each file ends with a "done" frame that has its size, and the whole install with one that has none.
  return last?.phase === 'done' && last.total === 0
}

// Samples once a second and not with each frame, so that the speed drops when no frames arrive.
function measureSpeed(download: ModelDownload, currentBytes: () => number | undefined) {
  let samples: { bytes: number; time: number }[] = []
  const timer = setInterval(() => {
    const bytes = currentBytes()
    if (bytes === undefined) return
    const time = performance.now()
    // The count starts again with the second file, and when the server cannot resume.
    samples = samples.filter((sample) => sample.bytes <= bytes).slice(-SPEED_WINDOW_SECONDS)
    const [oldest] = samples
    download.speed = oldest && ((bytes - oldest.bytes) * 1000) / (time - oldest.time)
    samples.push({ bytes, time })
  }, 1000)
  return () => clearInterval(timer)
}
