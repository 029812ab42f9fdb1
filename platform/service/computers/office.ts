import { join, resolve, sep } from "node:path";
import type { ServiceParts } from "../parts.ts";
import { AgentComputer } from "./agent-computer.ts";
import type { ComputerLine } from "./computer-line.ts";

/** The sample computer. There is one for the whole service; each space has a folder of its own on it. */
export const OFFICE_ID = "office";

/** What is known of it before its program has reported. */
const capabilities = { canRunProcesses: true, git: { clone: true } };

/** The first pages come before it. */
const startDelayMs = 3000;

/** A program that has just been started is waited for. */
const patienceMs = 10_000;

export type ConnectionState = "online" | "offline";

type Parts = Pick<
  ServiceParts,
  | "clock"
  | "computerScript"
  | "computers"
  | "connectedComputers"
  | "containers"
  | "database"
  | "machineTokens"
  | "settings"
>;

/** A computer of the agent's, whose program the service starts and ends. */
export class Office {
  private readonly program: AgentComputer | null;
  private cancelStart = () => {};

  constructor(private readonly parts: Parts) {
    const { clock, computerScript, containers, machineTokens, settings } = parts;
    const program = {
      script: computerScript ?? "",
      serviceUrl: settings.url,
      computerId: OFFICE_ID,
      home: containers.computerHome(OFFICE_ID),
    };
    const isOff = !computerScript || settings.computers === "off";
    this.program = isOff ? null : new AgentComputer(program, machineTokens, clock);
  }

  /** Goes on as it was when the service ended. */
  start(): void {
    const { clock, computers } = this.parts;
    if (!computers.read(OFFICE_ID)) return;
    const isOn = !this.isSwitchedOff();
    computers.write(OFFICE_ID, { connection_state: isOn ? "online" : "offline" });
    if (isOn) this.cancelStart = clock.after(startDelayMs, () => this.program?.switchOn());
  }

  close(): void {
    this.cancelStart();
    this.program?.switchOff();
  }

  /** Brings it into a space. Without a state it stays as it is, at first online. */
  join(spaceId: string, state?: ConnectionState): void {
    const { computers, connectedComputers, database } = this.parts;
    database.transaction(() => {
      if (state) this.noteSwitch(state);
      const known = computers.read(OFFICE_ID);
      computers.write(OFFICE_ID, {
        type: "device",
        platform: known?.platform ?? process.platform,
        config: known?.config ?? JSON.stringify(capabilities),
        connection_state: this.isSwitchedOff()
          ? "offline"
          : (state ?? known?.connection_state ?? "online"),
      });
      computers.join(spaceId, OFFICE_ID, "Office");
    });
    if (this.isSwitchedOff()) {
      this.program?.switchOff();
      const line = connectedComputers.find(OFFICE_ID);
      if (line) connectedComputers.remove(line);
    } else {
      this.program?.switchOn();
    }
  }

  /** The connection to its program, which is started if it has to be. */
  async reach(): Promise<ComputerLine | undefined> {
    const { connectedComputers } = this.parts;
    const line = connectedComputers.find(OFFICE_ID);
    if (line || !this.program || this.isSwitchedOff()) return line;
    this.program.switchOn();
    return connectedComputers.waitFor(OFFICE_ID, patienceMs);
  }

  /**
   * What a space asks of it, as its program understands that. A space begins in its own folder, which is also the
   * root of the paths that its members name.
   */
  paramsFor(spaceId: string, method: string, params: Record<string, unknown>) {
    const folder = this.parts.containers.computerFolder(OFFICE_ID, spaceId);
    if (method === "process.exec") {
      const env = { HOME: folder, ...(params.env as object | undefined) };
      return { ...params, env, cwd: resolve(folder, String(params.cwd ?? "")) };
    }
    if (method === "terminal.spawn") {
      return { ...params, cwd: resolve(folder, String(params.cwd ?? "")) };
    }
    const placed = ["filePath", "dirPath", "rootPath"]
      .filter((name) => typeof params[name] === "string")
      .map((name) => [name, placeIn(folder, String(params[name]))]);
    return { ...params, ...Object.fromEntries(placed) };
  }

  private isSwitchedOff(): boolean {
    const { database, settings } = this.parts;
    const sql = "SELECT 1 FROM switched_off_computers WHERE id = ?";
    return settings.computers === "off" || database.all(sql, [OFFICE_ID]).length > 0;
  }

  private noteSwitch(state: ConnectionState) {
    const { database } = this.parts;
    const sql =
      state === "offline"
        ? "INSERT OR IGNORE INTO switched_off_computers VALUES (?)"
        : "DELETE FROM switched_off_computers WHERE id = ?";
    database.run(sql, [OFFICE_ID]);
  }
}

/** A path that a command has printed is one already. */
function placeIn(folder: string, path: string): string {
  if (`${path}${sep}`.startsWith(folder + sep)) return resolve(path);
  return join(folder, resolve("/", path.replace(/^~(?=\/|$)/, "")));
}
