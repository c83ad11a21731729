/*
 * Draws the controls of a plugin's card and decides what a press on one does: open a link, ask for
 * a text, or submit at once. Presses on switches, mail buttons and ordinary buttons go through the
 * same choice, so they differ in looks and not in effect. The one state kept here is the open
 * prompt, which holds its item and the text typed so far. Submitting is left to the caller, whose
 * boolean result decides whether the prompt closes.
 */
import { GitMerge, GitPullRequest, GitPullRequestClosed, GitPullRequestDraft } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import { wispCardLinkOpensDirectly, wispCardSessionLinkId } from 'tamber-shared/card-forms'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { usePluginFormStyles } from '../plugin-form-styles'
import type { PluginCardData, PluginCardItem } from './card-data'
import { SendNowButton } from './send-now-button'
import { mayPress } from './use-card-controls'

/**
 * Has an icon for each state a pull request can have; a new state needs an entry here and in the
 * colours further down.
 */
const PR_ICONS = { open: GitPullRequest, draft: GitPullRequestDraft, merged: GitMerge, closed: GitPullRequestClosed }

interface CardItemsProps {
  card: PluginCardData
  busy: boolean
  /** Nothing can be sent now; links open all the same. */
  disabled: boolean
  /**
   * Resolves to true when the item was sent; a prompt stays open on false.
   */
  submit: (item: PluginCardItem, prompt?: string) => Promise<boolean>
  onOpenSessionLink?: (url: string) => void
}

/** The buttons, links and switches of a card. */
export function CardItems({ card, busy, disabled, submit, onOpenSessionLink }: CardItemsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const [prompt, setPrompt] = useState<{ item: PluginCardItem; text: string } | null>(null)

  const openLink = (text: string) => {
    // Session links are taken out before the address is parsed, and go to the caller. Without a
    // handler the press does nothing.
    if (wispCardSessionLinkId(text)) return onOpenSessionLink?.(text)
    const url = URL.canParse(text) ? new URL(text) : null
    // Text that is no address leaves `url` null and ends here too, as does any scheme other than
    // http and https.
    if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return
    const open = () => void openUrl(url.href).catch(() => showAlert({ title: t('plugins.actionFailed') }))
    if (wispCardLinkOpensDirectly(text)) return open()
    // Shows the parsed address, the same one that `open` uses, so the user agrees to the place
    // they will be taken to.
    showAlert({
      ...{ title: t('plugins.externalTitle'), message: url.href },
      buttons: [
        { label: t('plugins.cancel'), style: 'cancel' },
        { label: t('plugins.open'), onPress: open },
      ],
    })
  }
  const choose = (item: PluginCardItem) => {
    // The address goes first: an item with both a url and a prompt opens its link and asks for
    // nothing. An empty prompt still asks, since only undefined counts as none.
    if (item.url !== undefined) openLink(item.url)
    else if (item.prompt !== undefined) setPrompt({ item, text: '' })
    else void submit(item)
  }
  const sendPrompt = async () => {
    // The text is kept when the submit gives false, so the user can send it again without typing
    // it anew.
    if (prompt && (await submit(prompt.item, prompt.text))) setPrompt(null)
  }

  const draw = (item: PluginCardItem): ReactNode => {
    const { id, label, toggle, prState } = item
    // A link depends on its own `disabled` alone. With the card's `disabled` true, an item with a
    // url still opens, while one without is off; without that flag, `mayPress` has the last word.
    const isOff = item.disabled || (item.url === undefined && (disabled || !mayPress(card, item)))
    // The switch shows `toggle.on` from the card and keeps no value of its own, so a press only
    // sends the item, and the position follows from new card data.
    if (toggle) {
      return (
        <View key={id} style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
          <View style={{ flex: 1 }}>
            <Text style={styles.text}>{toggle.title}</Text>
            {toggle.hint ? <Text style={styles.hint}>{toggle.hint}</Text> : null}
          </View>
          <NativeSwitch
            accessibilityLabel={toggle.title}
            disabled={isOff}
            onValueChange={() => choose(item)}
            value={toggle.on}
          />
        </View>
      )
    }
    const { mail } = card
    // Holds only while the mail has a pending send: for the key 'k1' the item 'mail:now:k1' gets
    // the special button. Otherwise the same item is drawn as an ordinary one.
    if (mail?.pendingSend && id === `mail:now:${mail.key}`)
      return <SendNowButton key={id} mail={mail} label={label} disabled={isOff} onPress={() => choose(item)} />
    // A mail's send button is primary even when the item doesn't say so, as 'mail:send:k1' is for
    // the key 'k1'.
    const isPrimary = item.primary || id === `mail:send:${mail?.key}`
    const action = { label, disabled: isOff, onPress: () => choose(item) }
    const button = (
      <MainWindowActionButton key={id} grow action={{ ...action, ...(isPrimary && { tone: 'primary' }) }} />
    )
    // The button is wrapped in a row only when there is a state to show beside it; the key then
    // has to be on the row, which is the outermost element.
    if (!prState) return button
    const Icon = PR_ICONS[prState]
    const color = {
      open: colors.statusReady,
      draft: colors.textSecondary,
      merged: colors.prMerged,
      closed: colors.statusError,
    }
    return (
      <View key={id} style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}>
        <Icon color={color[prState]} size={iconSize.md} strokeWidth={iconStroke.regular} />
        {button}
      </View>
    )
  }
  return (
    <>
      {card.items.map(draw)}
      {prompt ? (
        <View style={styles.actions}>
          <TextInput
            autoFocus
            accessibilityLabel={prompt.item.label}
            editable={!busy}
            onChangeText={(text) => setPrompt({ ...prompt, text })}
            placeholder={prompt.item.prompt || prompt.item.label}
            placeholderTextColor={colors.textPlaceholder}
            style={[styles.input, { flex: 1 }]}
            testID="plugins.card.prompt"
            value={prompt.text}
          />
          <MainWindowActionButton
            action={{ label: t('plugins.send'), disabled, busy, onPress: () => void sendPrompt() }}
          />
        </View>
      ) : null}
    </>
  )
}
