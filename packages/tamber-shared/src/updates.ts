/**
 * Shares one spelling of the header name for the client id.
 */
export const OTA_CLIENT_ID_HEADER = 'eas-client-id'
