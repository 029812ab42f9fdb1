import type { ListedComputer } from "../list/listed-computer.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";

/** All that a page shows of one computer. It is the same object for as long as the computer is one of the space. */
export class ComputerCard {
  constructor(
    readonly listed: ListedComputer,
    readonly panel: ComputerPanel,
  ) {}

  get id(): string {
    return this.listed.id;
  }
}
