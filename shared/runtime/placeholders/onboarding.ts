/*
 * Reports no visible first run and no space step.
 */
import { EmptyModule } from "../runtime-module.ts";

export class OnboardingPlaceholder extends EmptyModule {
  readonly firstRunVisible: boolean = false;
  readonly spaceStep: string | null = null;
}
