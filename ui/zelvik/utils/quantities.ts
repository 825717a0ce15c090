// Counts, sizes and durations as text.

/** "1 file", "1,200 files". */
export const countOf = (count: number, noun: string) => `${count.toLocaleString('en')} ${noun}${count === 1 ? '' : 's'}`

/** Decimal units, as download sites give them: "148 MB", "2.5 GB". */
export function formatBytes(bytes: number): string {
  const units = ['bytes', 'kB', 'MB', 'GB', 'TB']
  let unit = 0
  for (; bytes >= 999.5 && unit < units.length - 1; unit++) bytes /= 1000
  return `${bytes.toFixed(unit > 0 && bytes < 9.95 ? 1 : 0)} ${units[unit]}`
}

/** Binary gigabytes, as memory is sold: "16 GB". */
export const formatMemory = (bytes: number) => `${Number((bytes / 2 ** 30).toFixed(1))} GB`

/** Rounded up: "45 s", "3 min", "2 h 5 min". */
export function formatTimeLeft(seconds: number): string {
  if (seconds <= 59) return `${Math.ceil(seconds)} s`
  const minutes = Math.ceil(seconds / 60)
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`
}
