/*
 * Binds one account to the chat service: the history, the invite shares, the client and the
 * message uploads are built around a single `request` function. A call first settles the service
 * address, then goes through the session's `apiFetch`, and after a successful write tells the
 * history which conversation is out of date. Realm and auth owner are captured once at opening,
 * and `check` throws OWNER_CHANGED as soon as either differs from the session in force. An account
 * object therefore cannot follow the app into another session; a new one has to be opened.
 */
import type { AuthRealm } from '@/auth/account-key'
import type { ApiFetchOptions } from '@/auth/api-fetch'
import type { AuthContext } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { BUILD_AUTH_REGION } from '@/auth/build-config'
import {
  getActiveMobileSessionRealm,
  getMobileEndpointForRealm,
  loadMobileEndpointsForRealm,
} from '@/auth/session-realm'
import { CodedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import { putMobileAttachmentUploadFromFile } from '@/sessions/outbox/attachments/attachment-put'
import { createChatHistory } from '../history/chat-history'
import { createChatHistoryFiles } from '../history/history-files'
import { createChatInviteShares } from '../invitation/invite-shares'
import { createConversationListState } from '../list/conversation-list-state'
import { type AvatarSource, uploadPublicAvatar } from '../uploads/avatar-upload'
import { createChatServerUpload } from '../uploads/chat-upload'
import { chatHttpsUrl } from './chat-checks'
import { createChatServerClient } from './chat-client'
import type { ChatRequest } from './chat-service'

export type ChatAuth = Pick<AuthContext, 'apiFetch' | 'getAccessToken'>
export type ChatAccount = ReturnType<typeof openChatAccount>

/**
 * The account's one road to the chat service, with its one copy of what was said there: home, the open group and the outbox
 * share it. `auth` gives the session as it is at the moment of each call.
 */
export function openChatAccount(owner: string, userId: string, auth: () => ChatAuth) {
  const realm: AuthRealm = getActiveMobileSessionRealm()
  const authOwner = getMobileAuthOwner()
  const current = () => getActiveMobileSessionRealm() === realm && isMobileAuthOwnerCurrent(authOwner)
  const check = () => {
    if (!current()) throw new CodedError('OWNER_CHANGED')
  }
  // The second check is the one that guards results: the session may change while the work is
  // awaited, and an answer that arrives afterwards is dropped with OWNER_CHANGED instead of being
  // used under the new session.
  const guarded = async <Result>(work: Promise<Result>): Promise<Result> => {
    check()
    const result = await work
    check()
    return result
  }

  function baseUrl(): string {
    try {
      // One trailing slash is cut because the paths joined to this address start with a slash
      // themselves.
      return chatHttpsUrl(getMobileEndpointForRealm(realm, 'chatApiBaseUrl')).replace(/\/$/, '')
    } catch {
      throw new CodedError('CHAT_ENDPOINT_UNAVAILABLE')
    }
  }
  // Shared by callers that find no address at the same time, so they wait for one reload. It is
  // cleared when the reload settles, which lets a later failure start another.
  let reloading: Promise<unknown> | null = null
  async function endpoint(): Promise<string> {
    check()
    try {
      return baseUrl()
    } catch {
      // The addresses may have changed since the start; they are asked for once, whoever needs them.
      reloading ??= loadMobileEndpointsForRealm(realm, { refresh: true }).finally(() => {
        reloading = null
      })
      // A failed reload is swallowed here; the second `baseUrl()` decides, so callers see
      // CHAT_ENDPOINT_UNAVAILABLE and not the loader's own error. The check comes before it
      // because the wait may have outlasted the session.
      await reloading.catch(() => undefined)
      check()
      return baseUrl()
    }
  }

  const apiFetch = (path: string, options: ApiFetchOptions) => auth().apiFetch(path, options)
  // This closes over `history`, which is declared further down and in turn receives `request`. A
  // write must not be sent before that declaration has run, or the access to `history` throws.
  const request: ChatRequest = async (path, method = 'GET', body, actorId, signal) => {
    const base = await guarded(endpoint())
    const reply = await guarded(
      apiFetch(`/v1${path}`, {
        ...{ baseUrl: base, method, cache: 'no-store', assertCurrent: check },
        ...(body && { body }),
        ...(actorId && { headers: { 'X-Chat-Actor': actorId } }),
        ...(signal && { signal }),
      }),
    )
    // Reached only when the call succeeded. A POST to `/conversations/abc/read` gives room `abc`
    // with `true` as the second argument, `/conversations/abc/leave` gives `false`, and a plain
    // `/conversations` or any GET invalidates nothing.
    const roomId = method === 'GET' ? undefined : /^\/conversations\/([^/]+)/.exec(path)?.[1]
    if (roomId) history.invalidate(roomId, path.endsWith('/read'))
    return reply
  }

  const history = createChatHistory({
    ...{ api: request, current, newGeneration: randomUuid },
    files: createChatHistoryFiles(userId, realm, current),
  })
  const inviteShares = createChatInviteShares({
    ...{ region: BUILD_AUTH_REGION, realm, current, apiFetch },
    // Shares use the address of the build's region, not that of the session's realm, and look it
    // up at each call.
    baseUrl: () => getMobileEndpointForRealm(BUILD_AUTH_REGION, 'shareBaseUrl'),
  })
  const client = createChatServerClient({ request, history, inviteShares, personalList: createConversationListState() })

  return {
    ...{ owner, realm, userId, current, baseUrl, endpoint, request, client },
    enabled: userId !== '',
    upload: createChatServerUpload({
      ...{ request, current, operationId: randomUuid },
      put: (url, uri, contentType, signal) =>
        guarded(
          putMobileAttachmentUploadFromFile(url, uri, contentType, {
            signedHeaders: { 'Content-Type': contentType },
            ...(signal && { signal }),
          }),
        ),
    }),
    uploadAvatar: (file: AvatarSource): Promise<string> =>
      uploadPublicAvatar(
        {
          current,
          // An unusable storage address is reported as a failed avatar upload, so the caller has
          // no endpoint error to handle. Unlike `endpoint`, this path does not reload the
          // addresses.
          presign: (body) => {
            let base: string
            try {
              base = chatHttpsUrl(getMobileEndpointForRealm(realm, 'ossApiBaseUrl')).replace(/\/$/, '')
            } catch {
              throw new CodedError('PROFILE_AVATAR_UPLOAD_FAILED')
            }
            const options = { baseUrl: base, method: 'POST', body, cache: 'no-store', assertCurrent: check } as const
            return apiFetch('/api/oss/presign-put', options)
          },
          put: (url, uri, signedHeaders) =>
            guarded(putMobileAttachmentUploadFromFile(url, uri, file.mimeType, { signedHeaders })),
        },
        file,
      ),
    /** For the feed, once it is certain whose it is. */
    async token(): Promise<string> {
      // The identity read comes first: it throws when the service does not name a human actor, and
      // then no token is handed out.
      await guarded(client.me())
      return (await guarded(auth().getAccessToken())) ?? ''
    },
  }
}
