/** As much of the package as the test's server uses. */
declare module "ssh2" {
  import { Server as NetServer } from "node:net";
  import type { Duplex } from "node:stream";

  interface PublicKey {
    getPublicSSH(): Buffer;
    verify(data: Buffer, signature: Buffer): boolean;
  }

  interface AuthenticationContext {
    method: string;
    key: { data: Buffer };
    /** Missing while the client only asks whether the key would do. */
    signature?: Buffer;
    blob: Buffer;
    accept(): void;
    reject(methods: string[]): void;
  }

  interface Channel extends Duplex {
    exit(code: number): void;
  }

  interface Session {
    on(
      event: "exec",
      listener: (accept: () => Channel, reject: () => void, info: { command: string }) => void,
    ): void;
  }

  interface Connection {
    on(event: "authentication", listener: (context: AuthenticationContext) => void): void;
    on(event: "session", listener: (accept: () => Session) => void): void;
    on(event: "error", listener: () => void): void;
  }

  export class Server extends NetServer {
    constructor(options: { hostKeys: string[] }, listener: (client: Connection) => void);
  }

  export const utils: {
    generateKeyPairSync(type: "ed25519"): { private: string; public: string };
    parseKey(key: string): PublicKey | Error;
  };
}
