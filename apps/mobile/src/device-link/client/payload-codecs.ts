export { decodeModelSpeedPayload, encodeModelSpeedPayload } from 'tamber-shared/model-speed'
export {
  decodeSessionTagCatalog,
  encodeSessionTagCatalog,
  requestSessionTagCatalog,
} from 'tamber-shared/session-tag-catalog'
