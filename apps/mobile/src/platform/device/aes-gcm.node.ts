export { aesGcm } from './aes-gcm.web'
