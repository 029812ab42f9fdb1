import type { DesktopHost, PageRequest } from "#platform/desktop/contract.ts";
import type { PortOwner } from "#shared/device/server-proof.ts";
import { isLoopbackHost } from "#shared/url/own-addresses.ts";
import type { Clock } from "../../clock.ts";
import type { ShellEnvironment } from "../../start/environment.ts";
import { shellPageUrl } from "./shell-page-url.ts";

const absencePauseMs = 1000;

/**
 * Where the pages of an unpackaged build come from. Any program could have taken that port, and would get the
 * bridge with its document, so only a server that proves to be the user's own is asked for one.
 */
export class PageServer {
  /** When it was last asked. */
  owner: PortOwner = "nobody";

  constructor(
    private readonly findOwner: () => Promise<PortOwner>,
    /** Settles once the own server may have ended. */
    private readonly untilEnded: () => Promise<void>,
  ) {}

  guard(host: DesktopHost, environment: ShellEnvironment, clock: Clock) {
    const address = shellPageUrl(environment, "/*");
    host.sessions.default.onBeforeDocument([address], () => this.isOwn());
    void this.guardWhileAway(host, new URL(address).port, clock);
  }

  async isOwn(): Promise<boolean> {
    this.owner = await this.findOwner();
    return this.owner === "own";
  }

  /** A page also loads code later on, which would get the bridge too. While the server stands, nobody else has its port. */
  private async guardWhileAway({ sessions }: DesktopHost, port: string, clock: Clock) {
    const isOfServer = ({ url }: PageRequest) => {
      const asked = new URL(url);
      return asked.port === port && isLoopbackHost(asked.hostname);
    };
    for (;;) {
      await this.untilEnded();
      // While nobody listens, the page has what the browser has kept.
      sessions.default.onBeforeRequest(
        async (request) =>
          isOfServer(request) && !["own", "nobody"].includes(await this.findOwner()),
      );
      do await new Promise<void>((resolve) => void clock.after(absencePauseMs, resolve));
      while (!(await this.isOwn()));
      sessions.default.onBeforeRequest(null);
    }
  }
}
