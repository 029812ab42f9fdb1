/*
 * Calls by hand the request rule that the page server sets once its own server may have ended, and
 * checks the answer against the one expected for each kind of owner found on the port.
 */
import { expect, test, vi } from "vitest";
import type { PageRequest } from "#platform/desktop/contract.ts";
import type { PortOwner } from "#shared/device/server-proof.ts";
import { settle, testShell } from "../../testing.ts";
import { PageServer } from "./page-server.ts";
import { shellPageUrl } from "./shell-page-url.ts";

test.each<[PortOwner, boolean]>([
  ["own", false],
  ["nobody", false],
  ["stranger", true],
])(
  "what a page loads waits while its server is silent: %s, refused: %s",
  async (found, refused) => {
    const { host, shell } = testShell({ isPackaged: false });
    const setRule = vi.spyOn(host.sessions.default, "onBeforeRequest");
    let owner: PortOwner = "silent";
    const server = new PageServer(
      async () => owner,
      async () => {},
    );
    server.guard(host, shell.environment, host.clock);
    await settle();
    // Without the server's port and a loopback host the rule would answer false before it looks
    // for an owner.
    const request = { url: shellPageUrl(shell.environment, "/code.js") } as PageRequest;
    const decision = setRule.mock.lastCall?.[0]?.(request);
    await settle();
    owner = found;
    host.clock.advance(1000);
    expect(await decision).toBe(refused);
  },
);
