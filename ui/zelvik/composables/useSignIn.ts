// The state of the sign-in form. A link can fill it in, but only the user submits it. The token stays in memory until
// it is passed to the shell or the form is closed.

import { reactive } from 'vue'
import { parseSignInLink, parseServiceUrl } from '../utils/urls'
import { refreshInfo, requestBridge, sleep } from './useBridge'
import { invoke } from './useShell'
import { refreshSync, sync } from './useSync'

const empty = { address: '', token: '', tenant: '', user: '', fromLink: false, idsFromLink: false, stored: false }
const isId = (text: string) => /^[1-9]\d{0,9}$/.test(text)

export const signIn = reactive({ ...empty })
export const clearSignIn = () => Object.assign(signIn, empty)

/** Fills in the form from the shell's pending deep link. Returns false if there is no sign-in link. */
export async function takeSignInLink(): Promise<boolean> {
  const details = parseSignInLink((await invoke<string | null>('take_pending_deep_link')) ?? '')
  if (!details) return false
  const { address, tenant, user } = details
  Object.assign(signIn, details, {
    address: parseServiceUrl(address)?.href ?? address,
    fromLink: true,
    idsFromLink: isId(tenant) && isId(user),
  })
  return true
}

const SYNC_WAIT_MS = 2000

/** Signs in. The bridge keeps the stored sign-in if the cloud refuses this one. */
export async function submitSignIn() {
  const url = parseServiceUrl(signIn.address)
  if (!url) throw new Error('The service address must begin with https:// or http://.')
  signIn.stored = false
  // Calls the bridge directly: asking a slow cloud exceeds the timeout of the shell's command.
  await requestBridge('/auth', {
    method: 'POST',
    body: {
      access_token: signIn.token.trim(),
      tenant_id: Number(signIn.tenant),
      user_id: Number(signIn.user),
      api_base: url.href, // as the form has read it: the bridge may find another host in the same text
    },
  })
  signIn.stored = true
  // This has started a sync, which fails quickly without a connection. A long one continues in the background.
  const startedAt = Date.now()
  do {
    await sleep(100)
    await refreshSync()
  } while (!sync.finishedAt && Date.now() - startedAt < SYNC_WAIT_MS)
  await refreshInfo()
  if (sync.error) throw new Error(sync.error.detail ?? sync.error.text)
  clearSignIn()
}
