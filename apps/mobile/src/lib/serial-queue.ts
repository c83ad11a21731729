export { createSerialQueue } from 'tamber-shared/serial-queue'
