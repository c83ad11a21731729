import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { subscribeBackButton } from '../device/back-button'
import type { ModalProps } from './modal-types'

const FADE_MS = 160

/**
 * A layer over the whole app. As a dialog of the browser it keeps keyboard and screen reader away from what is behind,
 * gives the focus back where it was, and closes by the back gesture of a phone.
 */
export function Modal({ visible = true, ...layer }: ModalProps) {
  const [mounted, setMounted] = useState(visible)
  if (visible && !mounted) setMounted(true)
  if (!mounted) return null
  return createPortal(<Layer {...layer} visible={visible} onGone={() => setMounted(false)} />, document.body)
}

function Layer(props: ModalProps & { visible: boolean; onGone(): void }) {
  const { visible, animationType, transparent } = props
  const dialog = useRef<HTMLDialogElement>(null)
  const headingId = useId()
  const latest = useRef(props)
  latest.current = props
  // The content comes into the open dialog: a closed one would refuse the focus that a field asks for.
  const [open, setOpen] = useState(false)

  useLayoutEffect(() => {
    const layer = dialog.current
    if (!layer) return
    layer.showModal()
    setOpen(true)
    const close = () => {
      latest.current.onRequestClose()
      return true
    }
    const unsubscribe = subscribeBackButton(close)
    const onCancel = (event: Event) => {
      if (event.target !== layer) return
      event.preventDefault()
      close()
    }
    // A second back gesture in a row closes the dialog without asking: whether it goes is for its owner to say.
    const onClose = () => {
      if (!layer.isConnected) return
      layer.showModal()
      close()
    }
    layer.addEventListener('cancel', onCancel)
    layer.addEventListener('close', onClose)
    return () => {
      unsubscribe()
      layer.removeEventListener('cancel', onCancel)
      layer.removeEventListener('close', onClose)
      layer.close()
    }
  }, [])

  useEffect(() => {
    const layer = dialog.current
    if (!open || !layer) return
    const heading = layer.querySelector('h1, h2, [role="heading"]')
    if (heading && !latest.current.accessibilityLabel) {
      heading.id ||= headingId
      layer.setAttribute('aria-labelledby', heading.id)
    }
    latest.current.onShow?.()
  }, [open, headingId])

  useEffect(() => {
    const fades = animationType === 'fade' && !matchMedia('(prefers-reduced-motion: reduce)').matches
    const fade = fades
      ? dialog.current?.animate({ opacity: visible ? [0, 1] : [1, 0] }, { duration: FADE_MS, fill: 'forwards' })
      : undefined
    if (visible) return
    if (!fade) return latest.current.onGone()
    fade.onfinish = () => latest.current.onGone()
    return () => fade.cancel()
  }, [visible, animationType])

  return (
    <dialog
      ref={dialog}
      aria-label={props.accessibilityLabel}
      style={{
        position: 'fixed',
        inset: 0,
        display: 'flex',
        flexDirection: 'column',
        width: '100%',
        height: '100%',
        maxWidth: 'none',
        maxHeight: 'none',
        margin: 0,
        padding: 0,
        border: 0,
        outline: 'none',
        overflow: 'hidden',
        background: transparent ? 'transparent' : 'Canvas',
      }}
    >
      {open ? props.children : null}
    </dialog>
  )
}
