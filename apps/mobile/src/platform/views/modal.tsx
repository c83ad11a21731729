import type { ComponentType } from 'react'
import { Modal as PlatformModal } from 'react-native'
import type { ModalProps } from './modal-types'

/** A layer over the whole app. Nothing behind it can be reached. */
export const Modal: ComponentType<ModalProps> = PlatformModal
