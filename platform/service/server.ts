import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { getRequestListener } from "@hono/node-server";
import type { Hono } from "hono";

/**
 * Takes the port before `prepareApp` runs, so a start that finds the port taken touches nothing
 * else. Requests that come meanwhile wait for the app. Port 0 takes a free one.
 */
export async function serve(
  port: number,
  prepareApp: () => Hono | Promise<Hono>,
): Promise<{ url: string; server: Server }> {
  const server = createServer();
  const app = listen(server, port).then(prepareApp);
  const answer = async (request: Request) => (await app).fetch(request);
  // The adapter would replace the process's own Request and Response, also under a test's feet.
  server.on("request", getRequestListener(answer, { overrideGlobalObjects: false }));
  await app;
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, server };
}

async function listen(server: Server, port: number) {
  try {
    await once(server.listen(port, "127.0.0.1"), "listening");
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    const reason = code === "EADDRINUSE" ? "is taken" : `cannot be used (${code})`;
    throw new Error(`Port ${port} ${reason}; SERVICE_PORT sets another.`);
  }
}
