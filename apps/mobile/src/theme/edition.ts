import { asRecord } from '@/lib/read-record'
import { appExtra } from '@/platform/device/app-extra'
import { QUENMAR_BRAND } from './brand'

/** This build is the edition's own; it looks for its updates where the edition publishes them. */
export const IS_QUENMAR_BUILD = QUENMAR_BRAND

const manifestUrl = asRecord(appExtra.edition)?.androidManifestUrl
/** Where the edition announces its application package; empty when the app's configuration names no place. */
export const QUENMAR_ANDROID_MANIFEST_URL = typeof manifestUrl === 'string' ? manifestUrl : ''
