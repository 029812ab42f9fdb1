import { randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { toError } from "#shared/to-error.ts";
import type { Shell } from "../shell.ts";
import { handleDebugRequest, sendJson } from "./debug-requests.ts";

const TOKEN_FILENAME = "debug-token";

export interface DebugServer {
  /** The asked one until the server listens. */
  readonly port: number;
  readonly token: string;
  readonly tokenPath: string;
  close(): Promise<void>;
}

/**
 * Lets tools of this machine ask the program what it does, and run code in its pages. It serves only who can read the
 * token, which is the user's own, so it may run in every build.
 */
export function startDebugServer(shell: Shell): DebugServer {
  const { debugServerPort } = shell.environment;
  const askedPort = Number(debugServerPort);
  if (!Number.isInteger(askedPort) || askedPort < 0) {
    throw new Error(`Invalid debug server port: ${debugServerPort}`);
  }
  const tokenPath = join(shell.host.app.getPath("userData"), TOKEN_FILENAME);
  const token = randomBytes(32).toString("hex");
  writeTokenFile(tokenPath, token);

  const server = createServer((request, response) => {
    handleDebugRequest(shell, token, request, response).catch((error) =>
      attempt(() => sendJson(response, 500, { error: toError(error).message })),
    );
  });
  server.on("error", (error) =>
    console.error(`[debug-server] failed to listen on ${askedPort}: ${error.message}`),
  );
  server.listen(askedPort, "127.0.0.1", () =>
    console.info(`[debug-server] listening on 127.0.0.1:${portOf(server)} (token: ${tokenPath})`),
  );
  shell.debugServer = {
    get port() {
      return portOf(server) ?? askedPort;
    },
    token,
    tokenPath,
    close: () =>
      new Promise((resolve, reject) =>
        server.close((error) => (error ? reject(error) : resolve())),
      ),
  };
  return shell.debugServer;
}

const portOf = (server: Server) => (server.address() as AddressInfo | null)?.port;

function writeTokenFile(path: string, token: string) {
  mkdirSync(dirname(path), { recursive: true });
  // The mode counts for a new file only, and the last token's may have been opened up.
  attempt(() => chmodSync(path, 0o600));
  writeFileSync(path, token, { mode: 0o600 });
}
