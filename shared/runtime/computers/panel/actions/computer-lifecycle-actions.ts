import type { AppRuntime } from "../../../app-runtime.ts";
import type { ComputerCard } from "../../card/computer-card.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import type { Confirmation } from "../confirmations.ts";

/** What a chosen entry of a card's menu leads to. */
export type MenuAction =
  | { kind: "execute"; run(): Promise<void> }
  | {
      kind: "confirm";
      copy: Confirmation;
      danger: boolean;
      /** The user has to type it first. */
      confirmMatch?: string;
      run(): Promise<void>;
    }
  /** The name is edited in its place, and then goes to `renameComputer`. */
  | { kind: "rename"; title: string; initialValue: string };

/** Makes, wakes, stops, repairs, names and removes computers of the open space. */
export class ComputerLifecycleActions {
  constructor(
    protected readonly runtime: AppRuntime,
    protected readonly panel: ComputerPanel,
  ) {}

  /** Makes a cloud computer, and tells how that goes. Answers its id. */
  async confirmCreateComputer(): Promise<string | null> {
    return null;
  }

  /** Fails when the service refuses. */
  async addRemoteComputer(_label: string): Promise<{ computerId: string } | null> {
    return null;
  }

  cardMenuAction(_card: ComputerCard, _actionId: string): MenuAction {
    return { kind: "execute", async run() {} };
  }

  async wakeComputer(_computerId: string): Promise<void> {}

  async stopComputer(_computerId: string): Promise<void> {}

  async repairComputer(_computerId: string): Promise<void> {}

  async unlinkComputer(_computerId: string): Promise<void> {}

  /** Takes it out of the open space. */
  async removeComputer(_computerId: string): Promise<void> {}

  /** For this device, which works as a computer. */
  async leaveComputerSpace(_computerId: string, _spaceId: string): Promise<void> {}

  /** False when its name stays as it was. */
  async renameComputer(_computerId: string, _label: string): Promise<boolean> {
    return false;
  }
}
