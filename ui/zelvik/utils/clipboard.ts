/** Call it directly from a click or key handler. The shell's web engine doesn't permit navigator.clipboard. */
export function copyText(text: string) {
  const onCopy = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
  }
  document.addEventListener('copy', onCopy)
  const copied = document.execCommand('copy')
  document.removeEventListener('copy', onCopy)
  if (!copied) throw new Error('The text could not be copied. Select it and press Ctrl+C.')
}
