/*
 * Draws the row with a mail's sender, for both closed and opened mails. The sender's text is split
 * into a label and an address; the label names the row and the normalised address finds the photo.
 * Whether a snippet was passed decides between the two forms: closed shows one line of name and
 * the beginning of the text, opened shows the full, selectable name and the address.
 */
import { View } from 'react-native'
import { wispCardRecipients } from 'tamber-shared/card-recipients'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MobileUserAvatar } from '@/ui/pictures/user-avatar'
import { Text } from '@/ui/text/text'
import { formatMailDate } from './mail-date'
import { type MailMessage, mailParticipantEmail } from './mail-message'

interface MailSenderProps {
  from: string
  date: string
  photos?: MailMessage['participantPhotos']
  /** The beginning of a mail that is closed. */
  snippet?: string
}

/** Who wrote a mail, and when. */
export function MailSender({ from, date, photos = [], snippet }: MailSenderProps) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const [sender] = wispCardRecipients(from)
  // If no sender can be made out, the raw text stands as the name and there is no address.
  const name = sender?.label ?? from
  const email = sender ? mailParticipantEmail(sender.address) : null
  // The photos' addresses are in small letters already, so plain equality is enough. A null
  // address matches none of them, and the avatar is left with the name.
  const photo = photos.find((one) => one.email === email)?.url
  // Only a missing snippet means opened: an empty one still belongs to a closed mail. An opened
  // mail shows its address unless the name is that address already, whatever its capitals.
  const isClosed = snippet !== undefined
  return (
    <View style={styles.row}>
      <MobileUserAvatar imageUrl={photo} name={name} />
      <View style={styles.words}>
        <View style={styles.first}>
          <Text numberOfLines={isClosed ? 1 : undefined} selectable={!isClosed} style={styles.name}>
            {name}
          </Text>
          {date ? <Text style={styles.hint}>{formatMailDate(date, language)}</Text> : null}
        </View>
        {isClosed ? (
          <Text numberOfLines={2} style={styles.hint}>
            {snippet}
          </Text>
        ) : email && email !== name.toLowerCase() ? (
          <Text selectable style={styles.hint}>
            {email}
          </Text>
        ) : null}
      </View>
    </View>
  )
}

/**
 * The words take the width that the avatar leaves, and within the first line the name does the
 * same, which keeps the date at the end.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    words: { flex: 1, gap: spacing.xs },
    first: { flexDirection: 'row', alignItems: 'baseline', gap: spacing.sm },
    name: { ...textStyles.body, flex: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    hint: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
