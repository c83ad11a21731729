import type { AppHint } from '@/sharing/invitation-links'

export interface SkeinSharingReceipt {
  kind: 'shared-task' | 'provider-share'
  invitation: string
}
export interface SkeinSharingInvitation {
  server: string
  receipt: SkeinSharingReceipt
}

/** Invitations of the peer network; this phone cannot take part in it yet, so none reads as valid. */
export function parseSkeinSharingInvitation(
  _text: string,
  _kind?: SkeinSharingReceipt['kind'],
): SkeinSharingInvitation | null {
  return null
}

export function buildSkeinSharingInvitation(
  _receipt: SkeinSharingReceipt,
  _server: string,
  _appHint?: AppHint,
): string {
  throw new Error('The peer network is not available')
}
