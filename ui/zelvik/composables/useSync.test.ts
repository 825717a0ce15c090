import { expect, test, vi } from 'vitest'
import { requestBridge } from './useBridge'
import { documentsHere, refreshSync, sync } from './useSync'

vi.mock('./useBridge')

test.each([
  [0, 50_000, ''],
  [1, 0, '1 document is on this computer.'],
  [2_000, 50_000, '2,000 documents are on this computer. Your team has 50,000.'],
  [120, 118, '120 documents are on this computer.'],
])('with %i documents here and %i in the cloud, the page says "%s"', async (stored, total, sentence) => {
  const last = { documents: { error: '' }, spaces: { error: '' } }
  vi.mocked(requestBridge).mockResolvedValue({ running: false, finishedAt: '', last, documents: { stored, total } })
  await refreshSync()
  expect(documentsHere(sync.documents)).toBe(sentence)
  expect(sync.result).toBe(`Up to date. ${sentence}`.trim())
})
