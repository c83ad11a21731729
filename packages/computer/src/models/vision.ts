import type { CatalogModel } from 'model-providers/catalog-record'
import { classifyVisionCapability } from 'model-providers/own-providers/vision'

/** Whether a task's model can look at pictures; its name decides where nobody says so. */
export const canSee = (modelId: string, model: CatalogModel | undefined): boolean =>
  model?.supportsImageInput ?? classifyVisionCapability(modelId) !== 'no-vision'
