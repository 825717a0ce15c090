// The state of the sign-in form. A link can fill it in, but only the user submits it. The token stays in memory until
// it is passed to the shell or the form is closed.

import { reactive } from 'vue'
import { parseSignInLink, parseServiceUrl } from '../utils/urls'
import { bridge, sleep, refreshInfo } from './useBridge'
import { invoke } from './useShell'
import { sync } from './useSync'

const empty = { address: '', token: '', tenant: '', user: '', fromLink: false, idsFromLink: false }
const isId = (text: string) => /^[1-9]\d{0,9}$/.test(text)

export const signIn = reactive({ ...empty })
export const clearSignIn = () => Object.assign(signIn, empty)

/** Fills in the form from the shell's pending deep link. Returns false if there is no sign-in link. */
export async function takeSignInLink(): Promise<boolean> {
  const details = parseSignInLink((await invoke<string | null>('take_pending_deep_link')) ?? '')
  if (!details) return false
  Object.assign(signIn, details, { fromLink: true, idsFromLink: isId(details.tenant) && isId(details.user) })
  return true
}

const SYNC_WAIT_MS = 2000

/** Signs in and starts the first sync. */
export async function submitSignIn() {
  const apiBase = signIn.address.trim()
  const tenantId = Number(signIn.tenant)
  if (!parseServiceUrl(apiBase)) throw new Error('The service address must begin with https:// or http://.')
  try {
    await invoke('bridge_push_auth', {
      accessToken: signIn.token.trim(),
      tenantId,
      userId: Number(signIn.user),
      apiBase,
    })
  } catch (reason) {
    // The shell's command times out after three seconds, so check whether the bridge stored the sign-in anyway.
    if (!/^read: /.test((reason as Error).message)) throw reason
    await refreshInfo()
    if (bridge.info?.tenant_id !== tenantId || bridge.info.api_base !== apiBase) throw reason
  }
  // The sync is the first use of the token. A rejection arrives quickly; a long sync continues in the background.
  await Promise.race([sync.run(), sleep(SYNC_WAIT_MS)])
  await refreshInfo()
  if (sync.error) throw new Error(sync.error.detail ?? sync.error.text)
  clearSignIn()
}
