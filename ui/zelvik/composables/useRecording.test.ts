import { expect, test } from 'vitest'
import { captureDevices, recording, usableSources } from './useRecording'

test('a device that is missing for a while is used again once it is back', () => {
  const chosen = { microphone: true, device: 'headset', system: true }
  Object.assign(recording.sources, chosen)
  expect(usableSources.value).toEqual(chosen)

  captureDevices.value = { inputs: [], loopback_supported: false }
  expect(usableSources.value).toEqual({ microphone: false, device: '', system: false })
  captureDevices.value = { inputs: [{ id: 'built-in', name: '', default: true }], loopback_supported: true }
  expect(usableSources.value).toEqual({ ...chosen, device: '' })
  captureDevices.value.inputs.push({ id: 'headset', name: '', default: false })
  captureDevices.value = { ...captureDevices.value }
  expect(usableSources.value).toEqual(chosen)
})
