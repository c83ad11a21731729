export { CloudCompanionRoute as default } from '@/companions/cloud/screen/cloud-companion-screen'
