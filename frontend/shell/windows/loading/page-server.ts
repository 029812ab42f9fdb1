import type { DesktopHost } from "#platform/desktop/contract.ts";
import type { PortOwner } from "#shared/device/server-proof.ts";
import type { ShellEnvironment } from "../../start/environment.ts";
import { shellPageUrl } from "./shell-page-url.ts";

/**
 * Where the pages of an unpackaged build come from. Any program could have taken that port, and would get the
 * bridge with its document, so only a server that proves to be the user's own is asked for one.
 */
export class PageServer {
  /** When it was last asked. */
  owner: PortOwner = "nobody";

  constructor(private readonly findOwner: () => Promise<PortOwner>) {}

  guard({ sessions }: DesktopHost, environment: ShellEnvironment) {
    sessions.default.onBeforeDocument([shellPageUrl(environment, "/*")], () => this.isOwn());
  }

  async isOwn(): Promise<boolean> {
    this.owner = await this.findOwner();
    return this.owner === "own";
  }
}
