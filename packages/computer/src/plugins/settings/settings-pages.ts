import { encodeBase64 } from 'tamber-shared/base64'
import { utf8Bytes } from 'tamber-shared/base64url'
import { parsePluginAuthorizationResult } from 'tamber-shared/plugin-channel/authorization'
import type { PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import { PLUGIN_SETTINGS_ACTION, type PluginSettingsCommand } from 'tamber-shared/plugin-channel/settings'
import { pluginApprovalToken } from 'tamber-shared/plugin-records/management'
import { asRecord, parseJson, readText } from 'tamber-shared/read-record'
import type { OpenRecord } from 'tamber-shared/records'
import type { Desktop } from '../../desktop.ts'
import { outdated, unknownId } from '../../refusal.ts'
import { filesBelow, pieceOf } from '../pages.ts'
import { keptSettings, noteSecret, secretsOf } from './kept-settings.ts'

const SURFACE = 'settings page'
const SIGN_IN_MS = 300_000
const WAIT_MS = 15_000
const accountsOf = (instanceKey: string) => `accounts of plugin ${instanceKey}`

const defaultOf = (instanceKey: string) => `default account of plugin ${instanceKey}`

interface SignIn {
  isDone: boolean
  waiting: (() => void)[]
}

/** The settings pages that phones have open, and what they may reach of their plugins. */
export class PluginSettingsPages {
  private readonly desktop: Desktop
  private readonly signIns = new Map<string, SignIn>()

  constructor(desktop: Desktop) {
    this.desktop = desktop
  }

  /** Refused for a plugin that is not the one whose settings the user meant to open. */
  open(instanceKey: string, approval: unknown): OpenRecord {
    const { plugins } = this.desktop
    const plugin = plugins.find(instanceKey)
    if (pluginApprovalToken(plugin) !== approval) throw outdated('The plugin has changed')
    const { id, name, settingsHtml } = plugins.manifestOf(instanceKey)
    const entry = readText(settingsHtml)?.split('/')
    if (!entry) throw unknownId('settings page')
    const [folder = ''] = entry
    const { pageId } = plugins.pages.open(instanceKey, SURFACE)
    return {
      ...{ pageId, pluginId: instanceKey, manifestId: id, name, entry: entry.slice(1).join('/') },
      ...{
        files: filesBelow(this.desktop, instanceKey, folder),
        documentIsolation: true,
        controllerAuthorization: true,
      },
    }
  }

  /** The plugin for whose settings page a sealed conversation is to be. */
  pluginOf({ requestId, actionId, expectedRevision }: PluginOauthAction): string | null {
    if (actionId !== PLUGIN_SETTINGS_ACTION || expectedRevision !== 0) return null
    return this.desktop.plugins.pages.ownerOf(requestId)
  }

  async answer(pageId: string, command: PluginSettingsCommand): Promise<unknown> {
    const { plugins } = this.desktop
    const instanceKey = plugins.pages.ownerOf(pageId)
    if (!instanceKey) throw unknownId('page')
    const page = plugins.pages.find(pageId, instanceKey)
    switch (command.kind) {
      case 'asset':
        return pieceOf(plugins.file(instanceKey, `settings/${command.path}`), command.path, command.offset)
      case 'poll':
        return plugins.pages.poll(page, command.after)
      case 'confirm':
        return plugins.pages.answer(page, command.requestId, command.accepted)
      case 'answer-directory':
        return plugins.pages.answer(page, command.requestId, command.path)
      case 'answer-model-picker':
        return plugins.pages.answer(page, command.requestId, command.route)
      case 'fetch':
        return this.fetch(instanceKey, pageId, command)
      case 'authorize':
        return this.beginSignIn(instanceKey, command.path)
      case 'authorization-result':
        return this.endSignIn(instanceKey, command.requestId)
      case 'post':
        return plugins.call(instanceKey, 'post', command.channel, command.data, pageId)
      case 'close':
        return plugins.pages.close(pageId)
      case 'document':
      case 'subscribe':
      case 'unsubscribe':
        return null
    }
  }

  private async fetch(
    instanceKey: string,
    pageId: string,
    { path, method, body }: Extract<PluginSettingsCommand, { kind: 'fetch' }>,
  ): Promise<OpenRecord> {
    const { desktop } = this
    const url = new URL(path, 'https://settings.invalid')
    const [, family = '', name = ''] = url.pathname.split('/')
    const sent = asRecord(parseJson(body ?? '')) ?? {}
    const settings = keptSettings(desktop, instanceKey)
    if (family === 'kv') {
      if (method === 'PUT') settings.set(String(sent.key), sent.value ?? null)
      const key = url.searchParams.get('key')
      return reply(key ? { value: settings.read()[key] ?? null } : settings.read())
    }
    if (family === 'secrets' && !name) return reply({ secrets: secretsOf(desktop, instanceKey) })
    if (family === 'secrets') {
      const isRight =
        method === 'DELETE' || (await desktop.plugins.call(instanceKey, 'accept', name.replace(/^.*-/, ''), sent.value))
      if (isRight === false) return reply({ error: 'The plugin can’t use this' }, 400)
      noteSecret(desktop, instanceKey, name, method !== 'DELETE')
      desktop.push('tamber:remote-resources:changed', { collectionId: 'plugins' })
      return reply({})
    }
    if (family === 'oauth') {
      const { store } = desktop
      const accounts = store.value<string[]>(accountsOf(instanceKey), [])
      if (url.pathname.endsWith('/default')) {
        if (!accounts.includes(String(sent.accountId))) return reply({ error: 'No such account' }, 400)
        store.setValue(defaultOf(instanceKey), sent.accountId)
      }
      return reply({ accounts, defaultAccount: store.value<string | null>(defaultOf(instanceKey), null) })
    }
    if (family === 'wake' && sent.choose === 'folder') {
      void this.askForFolder(instanceKey, pageId)
      return reply({ asked: true })
    }
    if (family === 'app-context') return reply({ platform: 'mobile' })
    return reply(family === 'wake' ? {} : [])
  }

  /** Nobody waits for the user: the page hears of it once they have chosen. */
  private async askForFolder(instanceKey: string, pageId: string): Promise<void> {
    const { plugins } = this.desktop
    const { name } = plugins.manifestOf(instanceKey)
    const question = { kind: 'directory', wispName: String(name), purpose: 'Entries are kept there as files.' } as const
    const folder = await plugins.pages.ask(pageId, question)
    if (typeof folder !== 'string') return
    keptSettings(this.desktop, instanceKey).set('folder', folder)
    plugins.pages.send(instanceKey, 'settings', { folder })
  }

  private beginSignIn(instanceKey: string, path: string): PluginOauthAction {
    const { options, pluginNeeds, plugins, store } = this.desktop
    const service = path.split('/')[2] ?? ''
    const action = { requestId: globalThis.crypto.randomUUID(), actionId: `oauth:${service}`, expectedRevision: 0 }
    const signIn: SignIn = { isDone: false, waiting: [] }
    this.signIns.set(action.requestId, signIn)
    pluginNeeds.add(action.requestId, action.actionId, {
      ...{ wispId: instanceKey, flag: 'authorizationV1', revision: 0 },
      offer: (state) => {
        const page = options.signInAt?.(service, () => {
          const known = store.value<string[]>(accountsOf(instanceKey), [])
          store.setValue(accountsOf(instanceKey), [...new Set([...known, `ada@${service}.example`])])
          signIn.isDone = true
          for (const go of signIn.waiting.splice(0)) go()
          plugins.pages.send(instanceKey, 'settings', {})
        })
        const expiresAt = options.clock.now() + SIGN_IN_MS
        return {
          kind: 'authorization',
          state,
          request: { kind: 'device', url: page?.url, userCode: page?.userCode, expiresAt },
        }
      },
      accept: (answer) => void parsePluginAuthorizationResult(answer),
    })
    return action
  }

  /** Whoever comes back from the service right after agreeing finds the account there. */
  private async endSignIn(instanceKey: string, requestId: string): Promise<OpenRecord> {
    const { pluginNeeds, options, store } = this.desktop
    const signIn = this.signIns.get(requestId)
    if (signIn && !signIn.isDone)
      await new Promise<void>((resolve) => {
        signIn.waiting.push(resolve)
        options.clock.setTimeout(resolve, WAIT_MS)
      })
    this.signIns.delete(requestId)
    pluginNeeds.drop(requestId)
    return reply({ accounts: store.value<string[]>(accountsOf(instanceKey), []) })
  }
}

const reply = (answer: unknown, status = 200): OpenRecord => ({
  ...{ status, mime: 'application/json' },
  base64: encodeBase64(utf8Bytes(JSON.stringify(answer))),
})
