import { type ComponentType, type Ref, useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { wispCardLinkOpensDirectly, wispCardSessionLinkId } from 'tamber-shared/card-forms'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import type { MailEditorHandle } from '../mail/mail-editor'
import { usePluginFormStyles } from '../plugin-form-styles'
import type { PluginCardData, PluginCardItem } from './card-data'
import { MailStatus } from './mail-status'
import { mayPress, useCardControls } from './use-card-controls'

interface EditorProps {
  html: string
  disabled: boolean
  title: string
  onChange: (html: string, text: string) => void
  ref?: Ref<MailEditorHandle>
}

interface PluginCardActionsProps {
  card: PluginCardData
  deviceId: string
  sessionId: string
  callId: string
  reread: () => void
  onOpenSessionLink?: (url: string) => void
}

/** What a plugin lets the user do in the conversation: buttons, links, switches and a form. */
export function PluginCardActions(props: PluginCardActionsProps) {
  const { card, onOpenSessionLink } = props
  const editor = useRef<MailEditorHandle>(null)
  const Editor = useMailEditor(card.form?.some(({ kind }) => kind === 'mail-html') === true)
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const { busy, failed, values, submit, changeField } = useCardControls({
    ...props,
    settleEdits: async () => (await editor.current?.flush()) ?? true,
  })
  const isWithinReach = useIsDeviceWithinReach(props.deviceId)
  const [prompt, setPrompt] = useState<{ item: PluginCardItem; text: string } | null>(null)
  const isLocked = !mayPress(card, { id: '' })
  const body = card.form?.find(({ kind }) => kind === 'mail-html')
  const isField = ({ name, kind }: { name: string; kind?: string }) =>
    !['hidden', 'mail-attachments', 'mail-html'].includes(kind ?? '') && !(body && name === 'body')
  const disabled = busy || failed || !isWithinReach

  const openLink = (text: string) => {
    if (wispCardSessionLinkId(text)) return onOpenSessionLink?.(text)
    const url = URL.canParse(text) ? new URL(text) : null
    if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return
    const open = () => void openUrl(url.href).catch(() => showAlert({ title: t('plugins.actionFailed') }))
    if (wispCardLinkOpensDirectly(text)) return open()
    showAlert({
      ...{ title: t('plugins.externalTitle'), message: url.href },
      buttons: [
        { label: t('plugins.cancel'), style: 'cancel' },
        { label: t('plugins.open'), onPress: open },
      ],
    })
  }
  const choose = (item: PluginCardItem) => {
    if (item.url !== undefined) openLink(item.url)
    else if (item.prompt) setPrompt({ item, text: '' })
    else void submit(item)
  }
  const sendPrompt = async () => {
    if (prompt && (await submit(prompt.item, prompt.text))) setPrompt(null)
  }
  const field = { placeholderTextColor: colors.textPlaceholder, style: styles.input }
  return (
    <View style={{ gap: spacing.sm }} testID="plugins.card.actions">
      {card.live ? <Text style={styles.hint}>{card.live}</Text> : null}
      {card.form?.filter(isField).map(({ name, label, multiline }) => (
        <View key={name} style={{ gap: spacing.xs }}>
          <Text style={styles.hint}>{label}</Text>
          <TextInput
            {...field}
            accessibilityLabel={label}
            editable={!busy && !isLocked}
            multiline={multiline}
            onChangeText={(text) => changeField(name, text)}
            testID={`plugins.card.field.${name}`}
            value={values[name] ?? ''}
          />
        </View>
      ))}
      {body && Editor ? (
        <Editor
          ref={editor}
          disabled={busy || isLocked}
          html={values[body.name] ?? ''}
          onChange={(html, text) => changeField(body.name, html, { body: text })}
          title={body.label}
        />
      ) : null}
      {card.mail ? <MailStatus mail={card.mail} /> : null}
      {card.items.map((item) =>
        item.toggle ? (
          <View key={item.id} style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
            <View style={{ flex: 1 }}>
              <Text style={styles.text}>{item.toggle.title}</Text>
              {item.toggle.hint ? <Text style={styles.hint}>{item.toggle.hint}</Text> : null}
            </View>
            <NativeSwitch
              accessibilityLabel={item.toggle.title}
              disabled={disabled || item.disabled}
              onValueChange={() => choose(item)}
              value={item.toggle.on}
            />
          </View>
        ) : (
          <MainWindowActionButton
            key={item.id}
            action={{
              ...{ label: item.label, tone: item.primary ? 'primary' : 'secondary', onPress: () => choose(item) },
              disabled: item.disabled || (item.url === undefined && (disabled || !mayPress(card, item))),
            }}
          />
        ),
      )}
      {prompt ? (
        <View style={styles.actions}>
          <TextInput
            {...field}
            autoFocus
            accessibilityLabel={prompt.item.label}
            editable={!busy}
            onChangeText={(text) => setPrompt({ ...prompt, text })}
            placeholder={prompt.item.label}
            style={[styles.input, { flex: 1 }]}
            testID="plugins.card.prompt"
            value={prompt.text}
          />
          <MainWindowActionButton
            action={{ label: t('plugins.send'), disabled, busy, onPress: () => void sendPrompt() }}
          />
        </View>
      ) : null}
      {failed || !isWithinReach ? (
        <Text accessibilityRole="alert" style={styles.hint} testID="plugins.card.notice">
          {t(isWithinReach ? 'plugins.cardActionFailed' : 'plugins.cardOffline')}
        </Text>
      ) : null}
    </View>
  )
}

/** Reading a mail's source takes a parser, which comes with the first mail. */
function useMailEditor(isWanted: boolean): ComponentType<EditorProps> | null {
  const [Editor, setEditor] = useState<ComponentType<EditorProps> | null>(null)
  useEffect(() => {
    if (!isWanted) return
    import('../mail/mail-editor').then(
      (module) => setEditor(() => module.default),
      () => undefined,
    )
  }, [isWanted])
  return Editor
}
