const dayOf = (date: Date) => date.toDateString()

/** The time for today, day and month for this year, otherwise the full date. */
export function shortDate(text: string, now = new Date()): string {
  const date = new Date(text)
  if (Number.isNaN(date.getTime())) return ''
  if (dayOf(date) === dayOf(now)) return date.toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' })
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return date.toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year })
}
