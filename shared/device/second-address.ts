import { once } from "node:events";
import { type AddressInfo, createServer, type Server } from "node:net";

/** How a machine refuses "::1" that has no IPv6. */
const withoutIPv6 = ["EADDRNOTAVAIL", "EAFNOSUPPORT"];

/**
 * Has a server at 127.0.0.1 answer at "::1" too, by the same port. Browsers try that first for "localhost" and all names
 * below it, and else any user of the machine could answer there in its place.
 */
export async function listenAtSecondAddress(server: Server): Promise<void> {
  const { port } = server.address() as AddressInfo;
  // As a server for http has its connections.
  const options = { allowHalfOpen: true, noDelay: true };
  const second = createServer(options, (socket) => server.emit("connection", socket));
  try {
    await once(second.listen(port, "::1"), "listening");
  } catch (error) {
    if (withoutIPv6.includes(String((error as NodeJS.ErrnoException).code))) return;
    throw error;
  }
  server.once("close", () => second.close());
}
