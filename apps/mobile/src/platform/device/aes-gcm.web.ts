export { webAesGcm as aesGcm } from 'tamber-shared/aes-gcm'
