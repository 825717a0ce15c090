import { expect, test } from 'vitest'
import { formatBytes, formatTimeLeft } from './quantities'

test('sizes change their unit before rounding would show 1000', () => {
  expect([0, 999, 999_600, 9_960_000, 147_951_465, 2_497_281_120].map(formatBytes)).toEqual([
    '0 bytes',
    '999 bytes',
    '1.0 MB',
    '10 MB',
    '148 MB',
    '2.5 GB',
  ])
})

test('the time left is rounded up', () => {
  expect([0.2, 59.5, 3599, 7500].map(formatTimeLeft)).toEqual(['1 s', '1 min', '1 h 0 min', '2 h 5 min'])
})
