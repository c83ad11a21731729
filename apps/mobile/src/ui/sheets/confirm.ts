import { showAlert } from '@/platform/device/alerts'

export interface ConfirmRequest {
  title: string
  message: string
  cancelLabel: string
  confirmLabel: string
  destructive?: boolean
  /** The back button or a tap outside counts as "no"; without this there is no way past the question. */
  cancelable?: boolean
}

export function showConfirm(request: ConfirmRequest): Promise<boolean> {
  return new Promise((resolve) => {
    showAlert({
      title: request.title,
      message: request.message,
      buttons: [
        { label: request.cancelLabel, style: 'cancel', onPress: () => resolve(false) },
        {
          label: request.confirmLabel,
          style: request.destructive === true ? 'destructive' : 'default',
          onPress: () => resolve(true),
        },
      ],
      onDismiss: request.cancelable === true ? () => resolve(false) : undefined,
    })
  })
}
