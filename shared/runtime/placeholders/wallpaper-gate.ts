/*
 * Accepts the request to force the create-space screen and does nothing with it.
 */
import { EmptyModule } from "../runtime-module.ts";

export class WallpaperGatePlaceholder extends EmptyModule {
  setForceCreateSpaceScreen(_isForced: boolean) {}
}
