import { EmptyModule } from "../runtime-module.ts";

export class AppsPlaceholder extends EmptyModule {
  readonly pendingUninstallApp: { title: string; busy: boolean; catalogId: string } | null = null;

  async uninstall(_catalogId: string): Promise<void> {}

  cancelUninstall() {}
}
