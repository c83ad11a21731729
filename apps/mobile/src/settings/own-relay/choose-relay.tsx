/*
 * Lets the user pick a relay in one of two ways that leave through different doors. A typed link
 * is checked here and then handed to the join intent, the same entry that opened links use, so no
 * callback reports it. A tapped offer goes to the parent through onOffer, because it has no link
 * to hand over. The text and its error mark live only in this component.
 */
import { Server } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { RelayAccountOffer } from 'tamber-shared/own-relay/relay-account-offers'
import { parseRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { useTranslation } from '@/i18n/use-translation'
import { receiveRelayJoinIntent } from '@/invitations/relay-join'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { useRelayAccountOffers } from './account-offers'
import { JoinCard } from './join-card'
import { RoundBadge } from './relay-identity'

/** By the link that a relay prints, or by one of the relays that the user's own computers offer. */
export function ChooseRelay({ onOffer }: { onOffer: (offer: RelayAccountOffer) => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // This device's own offers are already filtered out, so an empty list means no other device
  // offers a relay, and the group below isn't drawn at all.
  const offers = useRelayAccountOffers()
  const [text, setText] = useState('')
  // Set only by a submit, so nobody is told that a link is wrong while still typing it.
  const [isWrong, setWrong] = useState(false)
  const submit = () => {
    // Parsing serves only as a check here: the intent receives the text as typed, not the parsed
    // result.
    const isLink = parseRelayJoinLink(text) !== null
    // Set on both outcomes, so a good link also takes away the mark that an earlier bad one left.
    setWrong(!isLink)
    // It waits through a sign-in, as one that was opened.
    if (isLink) receiveRelayJoinIntent(text)
  }
  return (
    <>
      <JoinCard>
        <RoundBadge icon={Server} />
        <View style={styles.link}>
          <Text style={styles.words}>{t('relay.join.intro')}</Text>
          <TextInput
            multiline
            autoCapitalize="none"
            autoCorrect={false}
            accessibilityLabel={t('relay.join.linkField')}
            placeholder={t('relay.join.linkField')}
            placeholderTextColor={colors.textPlaceholder}
            value={text}
            onChangeText={(next) => {
              // Any edit withdraws the error until the next submit, since it spoke of the earlier
              // text. Text of nothing but spaces keeps the button disabled and so never gets as
              // far as the parser.
              setText(next)
              setWrong(false)
            }}
            style={styles.field}
            testID="relayJoin.linkInput"
          />
          {isWrong ? (
            <Text accessibilityRole="alert" style={styles.error}>
              {t('relay.join.linkInvalid')}
            </Text>
          ) : null}
          <MainWindowActionButton
            action={{
              label: t('relay.join.continue'),
              tone: 'primary',
              disabled: text.trim() === '',
              onPress: submit,
              testID: 'relayJoin.continue',
            }}
          />
        </View>
      </JoinCard>
      {offers.length > 0 ? (
        <SettingsGroup title={t('relay.join.offers')} testID="relayJoin.offers">
          {offers.map((offer) => (
            <ActionInfoRow
              key={offer.ownerDeviceId}
              label={offer.name}
              value={offer.ownerDeviceName}
              onPress={() => onOffer(offer)}
              testID={`relayJoin.offer.${offer.ownerDeviceId}`}
            />
          ))}
        </SettingsGroup>
      ) : null}
    </>
  )
}

/**
 * The multiline field is 112 high when empty and grows with its text up to 200.
 */
const createStyles = (colors: Palette) =>
  ({
    link: { gap: spacing.lg },
    words: { ...textStyles.bodySmall, color: colors.textPrimary },
    field: {
      ...textStyles.bodySmall,
      minHeight: 112,
      maxHeight: 200,
      padding: spacing.lg,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
      color: colors.textPrimary,
      textAlignVertical: 'top',
    },
    error: { ...textStyles.footnote, color: colors.errorText },
  }) as const
