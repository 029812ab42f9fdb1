import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { parse, serialize } from "pg-protocol";

/** A client of a database that reads texts alone. */
export class PostgresClient {
  private constructor(private readonly socket: Socket) {}

  static async connect(uri: string): Promise<PostgresClient> {
    const { hostname, port, pathname, username, password } = new URL(uri);
    const socket = connect(Number(port), hostname);
    socket.unref();
    const client = new PostgresClient(socket);
    const asked = client.until("authenticationCleartextPassword");
    socket.write(serialize.startup({ user: username, database: pathname.slice(1) }));
    await asked;
    const ready = client.until("readyForQuery");
    socket.write(serialize.password(password));
    await ready;
    return client;
  }

  /** The first column of all rows. */
  async query(sql: string): Promise<string[]> {
    const answer = this.until("readyForQuery");
    this.socket.write(serialize.query(sql));
    return answer;
  }

  async leave() {
    this.socket.write(serialize.end());
    await once(this.socket, "close");
  }

  get closed() {
    return this.socket.closed || once(this.socket, "close");
  }

  private until(name: string): Promise<string[]> {
    const values: string[] = [];
    return new Promise((resolve, reject) => {
      this.socket.removeAllListeners("data");
      this.socket.once("close", () => reject(new Error("closed")));
      void parse(this.socket, (message) => {
        if (message.name === "error") reject(message);
        if ("fields" in message && message.name === "dataRow") {
          values.push((message.fields as string[])[0] ?? "");
        }
        if (message.name === name) resolve(values);
      });
    });
  }
}
