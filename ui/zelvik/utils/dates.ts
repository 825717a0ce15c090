const dayOf = (date: Date) => date.toDateString()

/** The time for today, day and month for this year, otherwise the full date. */
export function shortDate(text: string, now = new Date()): string {
  const date = new Date(text)
  if (Number.isNaN(date.getTime())) return ''
  if (dayOf(date) === dayOf(now)) return date.toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' })
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return date.toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year })
}

/** "now", "5 min", "3 h", then the date. The number and its unit stay on one line. */
export function timeAgo(text: string, now = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(text)) / 60_000)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}\u{a0}min`
  return minutes < 24 * 60 ? `${Math.floor(minutes / 60)}\u{a0}h` : shortDate(text, new Date(now))
}
