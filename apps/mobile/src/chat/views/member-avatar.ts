import { COMPANION_AVATAR_PRESETS } from 'tamber-shared/remote-resources'
import { isChatHttpsUrl } from '../client/chat-checks'

const PRESET = 'zephyn://avatar/'
const MAX_SYMBOL = 16

/** A member's picture, as far as it can be shown without trusting whoever chose it. */
export function chatMemberAvatar(source: string | null | undefined): { avatar: string; avatarUrl: string | null } {
  const avatar = source ?? ''
  if (isChatHttpsUrl(avatar)) return { avatar: '', avatarUrl: avatar }
  const name = avatar.startsWith(PRESET) ? avatar.slice(PRESET.length).replace(/^preset\//, '') : null
  const isSymbol = avatar.length <= MAX_SYMBOL && !/[A-Za-z\d/:\p{Cc}]/u.test(avatar)
  const isKnown = name === null ? isSymbol : COMPANION_AVATAR_PRESETS.includes(name)
  return { avatar: isKnown ? avatar : '', avatarUrl: null }
}
