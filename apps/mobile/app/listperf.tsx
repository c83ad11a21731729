export { ListHarnessRoute as default } from '@/dev/list-harness-route'
