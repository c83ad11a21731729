/*
 * Lays out one opened mail: its recipients, a warning if it could not be marked as read, its body
 * and its attachments. HTML goes into a frame and plain text is the fallback when there is none.
 * Pictures come by two separate ways: those that the body refers to are fetched and handed to the
 * body's frame, while previews of the other attachments are fetched apart and drawn beneath their
 * rows. Pictures from elsewhere wait until the reader asks for them.
 */
import { Fragment, useMemo, useState } from 'react'
import { View } from 'react-native'
import { wispCardRecipients } from 'tamber-shared/card-recipients'
import { useTranslation } from '@/i18n/use-translation'
import { MailAttachmentRow } from '@/plugins/mail/mail-attachment-row'
import { MailFrame } from '@/plugins/mail/mail-frame'
import { ATTACHMENTS, mailPreviewImages, visibleMailAttachments } from '@/plugins/mail/mail-pictures'
import { hasMailExternalImages } from '@/plugins/mail/mail-source'
import { type FetchMailPicture, useMailPictures } from '@/plugins/mail/use-mail-pictures'
import { usePluginFormStyles } from '@/plugins/plugin-form-styles'
import { spacing } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { Text } from '@/ui/text/text'
import type { MailMessage } from './mail-message'

/** By which name the page of an attached picture knows it. */
const ATTACHED = 'attachment'

interface MailContentProps {
  mail: MailMessage
  fetchPicture: FetchMailPicture
}

/** A mail's recipients, its text and what came with it. */
export function MailContent({ mail, fetchPicture }: MailContentProps) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  // Starts as false on each mount, so the consent to load external pictures holds for this mounted
  // mail only.
  const [loadsPictures, setLoadsPictures] = useState(false)
  const { bodyHtml, bodyText, attachments, subject } = mail
  // Computed again only when the body or the attachments change; the lists given to the picture
  // hooks thus keep their identity over other renders, such as the one after the button is
  // pressed.
  const { inText, besides, previews, canLoad } = useMemo(() => {
    // The mail helpers take a record of plain strings, which is why the attachments are turned
    // back into JSON under their own name.
    const values = { bodyHtml, [ATTACHMENTS]: JSON.stringify(attachments) }
    const others = visibleMailAttachments(values)
    return {
      inText: mailPreviewImages(values),
      besides: others,
      previews: others.flatMap(({ key, previewUrl }) => (previewUrl ? [{ cid: key, url: previewUrl }] : [])),
      canLoad: hasMailExternalImages(bodyHtml),
    }
  }, [bodyHtml, attachments])
  // Two calls, because the results are used differently: these are keyed for the body's
  // references, the ones below are looked up by an attachment's key.
  const pictures = useMailPictures(inText, fetchPicture)
  const attached = useMailPictures(previews, fetchPicture)
  return (
    <View style={{ gap: spacing.sm }} testID="mailPreview.content">
      {(['to', 'cc', 'bcc'] as const).map((name) =>
        mail[name].trim() ? (
          <Text key={name} selectable style={styles.hint}>
            {`${t(`plugins.mailReader.${name}`)}  ${wispCardRecipients(mail[name])
              .map(({ address }) => address)
              .join(', ')}`}
          </Text>
        ) : null,
      )}
      {mail.markReadFailed ? <Text style={styles.warning}>{t('plugins.mailReader.markReadFailed')}</Text> : null}
      {canLoad && !loadsPictures ? (
        <View style={styles.actions}>
          <ActionPill label={t('plugins.mailReader.showPictures')} onPress={() => setLoadsPictures(true)} />
        </View>
      ) : null}
      {bodyHtml ? (
        <MailFrame
          loadsPictures={loadsPictures}
          pictures={pictures}
          source={bodyHtml}
          testID="mailPreview.text"
          title={subject || t('plugins.mailReader.title')}
        />
      ) : (
        <Text selectable style={styles.text}>
          {bodyText}
        </Text>
      )}
      {besides.map((item) => {
        // Undefined for an attachment without a preview and as long as its picture is not there;
        // then the row stands alone. Each picture gets its own frame holding just that one, so the
        // same short HTML source serves them all.
        const picture = attached[item.key]
        return (
          <Fragment key={item.key}>
            <MailAttachmentRow item={item} />
            {picture ? (
              <MailFrame
                pictures={{ [ATTACHED]: picture }}
                source={`<img src="cid:${ATTACHED}">`}
                title={item.filename}
              />
            ) : null}
          </Fragment>
        )
      })}
    </View>
  )
}
