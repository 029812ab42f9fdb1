import { once } from "node:events";
import { connect } from "node:net";

/** Whether a living process listens at the path of a socket. */
export async function isServed(socketPath: string): Promise<boolean> {
  const socket = connect(socketPath);
  try {
    await once(socket, "connect");
    return true;
  } catch (error) {
    // Any other failure, such as a full queue or missing rights, comes from a living process.
    return !["ECONNREFUSED", "ENOENT"].includes((error as NodeJS.ErrnoException).code ?? "");
  } finally {
    socket.destroy();
  }
}
