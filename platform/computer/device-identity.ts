import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { replaceFile } from "#shared/device/flushed-files.ts";
import {
  type ComputerMetadata,
  computerProtocolVersion,
  type ProgramToDevice,
  type ServerLinkPhase,
  type ServerLinkState,
} from "#shared/types/computer-line.ts";
import { type Methods, method } from "./calls.ts";
import type { ServiceLine } from "./lines/service-line.ts";

const stored = z.object({
  url: z.string(),
  computerId: z.string(),
  computerLabel: z.string().default(""),
  spaces: z
    .array(z.object({ id: z.string(), name: z.string(), logoPath: z.string().optional() }))
    .default([]),
  /** The service still has to hear that its user has disconnected it. */
  isLeaving: z.boolean().optional(),
});

export type Credentials = z.infer<typeof credentials>;

const credentials = z.object({
  url: z.string().min(1),
  computerId: z.string().min(1),
  token: z.string().min(1),
  machineToken: z.string().min(1).optional(),
});

/** What a call that needs the service waits for at most while that is being connected. */
const connectMs = 5000;

/** Which computer this device is to the service. It lasts, so that the device comes online before any page asks. */
export class DeviceIdentity {
  private known: z.infer<typeof stored> | null;
  private machineToken: string | null;
  /** The service may have refused it. Then the user's token is worth more. */
  private isRefused = false;
  private readonly waiting = new Set<() => void>();

  constructor(
    private readonly folder: string,
    private readonly workspacePath: string,
    private readonly service: ServiceLine,
    private readonly tell: (message: ProgramToDevice) => void,
  ) {
    this.known = stored.safeParse(parse(read(this.file("computer.json")))).data ?? null;
    this.machineToken = read(this.file("machine-token")) || null;
  }

  get metadata(): ComputerMetadata | null {
    if (!this.known) return null;
    const { url: _, isLeaving: __, ...metadata } = this.known;
    return { ...metadata, workspacePath: this.workspacePath };
  }

  /** The metadata as programs are told of it. */
  get news(): ProgramToDevice | null {
    const { metadata } = this;
    const protocolVersion = computerProtocolVersion;
    return metadata && { type: "metadata-update", protocolVersion, ...metadata };
  }

  /** Goes online with what was stored, where that is enough. */
  connect() {
    const { known, machineToken: token } = this;
    if (known && token) this.service.connect({ ...known, token, isMachineToken: true });
  }

  /** Goes online with these, and stores them. */
  take({ machineToken, ...address }: Credentials) {
    const { url, computerId, token } = address;
    const isKnown = this.known?.url === url && this.known.computerId === computerId;
    if (!isKnown) {
      this.service.owner.forget();
      this.store(stored.parse({ url, computerId }));
    }
    // The token of another computer is worth nothing to this one.
    if (machineToken || !isKnown) this.storeMachineToken(machineToken ?? null);
    const own = machineToken ?? (this.isRefused ? null : this.machineToken);
    this.service.connect({ ...address, token: own ?? token, isMachineToken: own !== null });
  }

  notePhase(phase: ServerLinkPhase) {
    const { computerId } = this.known ?? {};
    this.tell({ type: "server-link-status", computerId, phase });
    if (phase === "auth-failed") {
      this.isRefused = true;
      this.tell({ type: "server-auth-failed" });
    }
    if (phase !== "authenticated") return;
    if (this.known?.isLeaving) return void this.leave();
    for (const goOn of this.waiting) goOn();
    this.waiting.clear();
  }

  noteMetadata(metadata: Omit<ComputerMetadata, "workspacePath">) {
    if (metadata.computerId !== this.known?.computerId) return;
    // In no space it has no name there, and keeps its last one.
    const computerLabel = metadata.computerLabel || this.known.computerLabel;
    this.keep({ ...this.known, ...metadata, computerLabel });
    if (this.news) this.tell(this.news);
  }

  methods(): Methods {
    const none = z.object({});
    return {
      "computer.getMetadata": method(none, () => this.metadata),

      "computer.getServerLinkState": method(none, (): ServerLinkState => {
        const { socketPhase } = this.service;
        return {
          computerId: this.known?.computerId,
          hasMachineToken: this.machineToken !== null,
          usable: socketPhase === "open",
          socketPhase,
        };
      }),

      "computer.setServerCredentials": method(credentials, (given) => {
        this.take(given);
        return { success: true };
      }),

      "computer.getSyncToken": method(none, async () => {
        if (!this.machineToken) return { success: false };
        await this.untilConnected();
        const { token } = await this.service.call("computer.createApiToken", {});
        return { success: true, token };
      }),

      "computer.revokeMachineToken": method(none, async () => {
        await this.leave();
        return { success: true };
      }),
    };
  }

  /** Where the service can't be reached, it hears of that once a page has brought the device online again. */
  private async leave(): Promise<void> {
    const revoking = this.service.call("computer.revokeMachineTokens", {});
    const isLeaving = await revoking.then(
      () => undefined,
      () => true,
    );
    this.storeMachineToken(null);
    this.service.close();
    this.service.owner.forget();
    this.tell({ type: "credentials-cleared" });
    if (this.known) this.keep({ ...this.known, isLeaving });
  }

  private untilConnected(): Promise<void> {
    if (this.service.socketPhase === "open") return Promise.resolve();
    return new Promise((resolve) => {
      this.waiting.add(resolve);
      setTimeout(resolve, connectMs).unref();
    });
  }

  /** Without room on the disk it is known until this program ends. */
  private keep(known: z.infer<typeof stored>) {
    try {
      this.store(known);
    } catch (error) {
      console.error((error as Error).message);
    }
  }

  private store(known: z.infer<typeof stored>) {
    this.known = known;
    this.write("computer.json", JSON.stringify(known));
  }

  private storeMachineToken(token: string | null) {
    if (token === this.machineToken) return;
    this.machineToken = token;
    this.isRefused = false;
    if (token) this.write("machine-token", token);
    else rmSync(this.file("machine-token"), { force: true });
  }

  private write(name: string, text: string) {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    replaceFile(this.file(name), text, { mode: 0o600 });
  }

  private file(name: string): string {
    return join(this.folder, name);
  }
}

function read(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
