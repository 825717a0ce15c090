// Validation of untrusted URLs: links in documents and sign-in links.

const openable = /^(mailto:\w|tel:\w|https?:\/\/\w)./

/** Returns the URL if it may be opened in an external application. */
export const externalUrl = (url: unknown) => (typeof url === 'string' && openable.test(url) ? url : undefined)

/** Parses the service URL; undefined unless it is a valid http or https URL. */
export function parseServiceUrl(text: string): URL | undefined {
  try {
    const url = new URL(text.trim())
    return /^https?:$/.test(url.protocol) ? url : undefined
  } catch {
    return undefined
  }
}

/** Whether requests to this URL would cross the network unencrypted. */
export const isUnencrypted = ({ protocol, hostname }: URL) =>
  protocol === 'http:' && !/^(localhost|127\.\d+\.\d+\.\d+|\[::1\])$/.test(hostname)

const signInLinkPrefix = 'zelvik://magic-login?'

export interface SignInDetails {
  address: string
  token: string
  tenant: string
  user: string
}

export function parseSignInLink(link: string): SignInDetails | undefined {
  if (!link.startsWith(signInLinkPrefix)) return undefined
  const parameters = new URLSearchParams(link.slice(signInLinkPrefix.length))
  const value = (name: string) => parameters.get(name) ?? ''
  return {
    address: value('api_base'),
    token: value('access_token'),
    tenant: value('tenant_id'),
    user: value('user_id'),
  }
}
