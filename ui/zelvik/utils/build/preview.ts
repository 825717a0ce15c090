// The page that a planner has drawn, made ready for a sandboxed frame.

const policy = "default-src 'none'; style-src 'unsafe-inline'"

/** Removes everything that could load something or lead elsewhere. The frame itself runs no scripts. */
export function toPreviewDocument(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  for (const element of page.querySelectorAll('script, link, base, meta[http-equiv]')) element.remove()
  for (const link of page.querySelectorAll('a, area')) {
    link.removeAttribute('href')
    link.removeAttribute('xlink:href')
  }
  const meta = page.createElement('meta')
  meta.httpEquiv = 'Content-Security-Policy'
  meta.content = policy
  page.head.prepend(meta)
  return `<!DOCTYPE html>${page.documentElement.outerHTML}`
}
