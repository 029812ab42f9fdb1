import { t } from "@lingui/core/macro";
import { runInAction, when } from "mobx";
import { selectMembershipId } from "../../../../sync/queries/computers.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import { errorMessage } from "../friendly-errors.ts";

const computersRoute = "/spaces/:spaceId/computers";
/** Sync brings a row much sooner, unless it is not there at all. */
const rowMs = 5_000;

/** Makes, wakes, stops, repairs, names and removes computers of the open space. Without one, it does nothing. */
export class ComputerLifecycleActions {
  private readonly beingRepaired = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  /** Makes a cloud computer, and tells how that goes. Answers its id. */
  async confirmCreateComputer(): Promise<string | null> {
    const { toast } = this.runtime;
    const { view } = this.panel;
    runInAction(() => {
      view.isCreatingComputer = true;
    });
    const notice = toast.info(t`Creating cloud computer...`);
    try {
      const created = await this.postToSpace(`${computersRoute}/create`, { type: "vorn-sandbox" });
      if (created?.computerId) toast.success(t`Cloud computer created`);
      else toast.error(t`Failed to create computer`);
      return created?.computerId ?? null;
    } catch (error) {
      toast.error(t`Failed to create computer: ${{ reason: errorMessage(error) }}`);
      return null;
    } finally {
      toast.dismiss(notice);
      runInAction(() => {
        view.isCreatingComputer = false;
      });
    }
  }

  /** Its card then has the command that makes a machine this computer. */
  addRemoteComputer(label: string): Promise<{ computerId?: string } | null> {
    return this.postToSpace(`${computersRoute}/add-remote`, { label });
  }

  async wakeComputer(computerId: string): Promise<void> {
    const { toast } = this.runtime;
    try {
      await this.operate(computerId, "wake", "waking");
    } catch (error) {
      toast.error(
        t`Couldn't wake ${{ name: this.nameOf(computerId) }}: ${{ reason: errorMessage(error) }}`,
      );
      throw error;
    }
  }

  async stopComputer(computerId: string): Promise<void> {
    await this.operate(computerId, "stop", "stopping");
  }

  async repairComputer(computerId: string): Promise<void> {
    const { computerSettings, space, toast } = this.runtime;
    const isRepairing =
      this.beingRepaired.has(computerId) ||
      computerSettings.newest(computerId, "lifecycle_operation") === "repairing";
    if (!space.currentSpaceId || isRepairing) return;

    const name = this.nameOf(computerId);
    const record = this.panel.recordOf(computerId);
    this.beingRepaired.add(computerId);
    const notice = toast.info(t`Repairing ${name}…`);
    record.setSetupError(null);
    try {
      const answer = await this.operate(computerId, "repair", "repairing");
      if (answer.needsCommand) {
        toast.info(t`Run the new command on ${name} to link it again.`);
        return;
      }
      toast.success(t`${name} repaired`);
      void this.installDepsOnceListedAsRepaired(computerId);
    } catch (error) {
      record.setSetupError(errorMessage(error));
      toast.error(t`Couldn't repair ${name}`);
    } finally {
      toast.dismiss(notice);
      this.beingRepaired.delete(computerId);
    }
  }

  /** Takes it out of the open space. */
  async removeComputer(computerId: string): Promise<void> {
    const { computer, space } = this.runtime;
    await this.deleteMembership(computerId, space.currentSpaceId);
    if (computerId === computer.deviceComputerId) computer.noteRemoved();
  }

  /** For this device, which works as a computer: it goes on in its other space, if there is one. */
  async leaveComputerSpace(computerId: string, spaceId: string): Promise<void> {
    const { accountGate, computer, session, space, toast } = this.runtime;
    const isCurrent = spaceId === space.currentSpaceId;
    const wasMember = await this.deleteMembership(computerId, spaceId);
    if (!wasMember || !isCurrent) return;
    const [other, ...more] = computer.computerSpaces.filter(({ id }) => id !== spaceId);
    if (more.length > 0) return accountGate.show();
    if (other) return space.setCurrentSpace(other.id);
    // Only its own session can tell the service that it has left. It ends once the service knows.
    const { changes } = await session.sendWaitingWork();
    if (changes > 0) toast.info(t`This computer leaves the space as soon as it is back online.`);
  }

  /** False when its name stays as it was. */
  async renameComputer(computerId: string, label: string): Promise<boolean> {
    const { db, space } = this.runtime;
    const name = label.trim();
    if (!name) return false;
    // In one step: the page may be closing.
    const where = "computer_id = ? AND space_id = ?";
    const place = [computerId, space.currentSpaceId];
    const write = db.update("computer_space_memberships", { label: name }, where, place);
    return write.then(
      ({ rowsAffected }) => rowsAffected > 0,
      () => false,
    );
  }

  /** To write a row that still says "repairing" would show that once more. */
  private async installDepsOnceListedAsRepaired(computerId: string): Promise<void> {
    const { computerSettings } = this.runtime;
    const isListed = () =>
      computerSettings.rowsById.get(computerId)?.lifecycle_operation !== "repairing";
    await when(isListed, { timeout: rowMs }).catch(() => {});
    this.panel.actions.setup.triggerInstallDeps(computerId);
  }

  /** Shows what is done with it at once, and how it stood before when the service refuses. */
  private async operate(
    computerId: string,
    step: "wake" | "stop" | "repair",
    operation: string,
  ): Promise<{ needsCommand?: boolean }> {
    const { api, computerSettings, instant, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return {};
    const before = computerSettings.newest(computerId, "lifecycle_operation") ?? "idle";
    const edit = {
      table: "computers",
      id: computerId,
      changes: { lifecycle_operation: operation, lifecycle_operation_error: null },
      prev: { lifecycle_operation: before },
    };
    const param = { spaceId, computerId };
    return instant.optimistic(edit, () =>
      readJsonResponse<{ needsCommand?: boolean }>(
        api.rpc.post(`${computersRoute}/:computerId/${step}`, { param }),
      ),
    );
  }

  private async postToSpace(
    route: `${typeof computersRoute}/${"create" | "add-remote"}`,
    json: object,
  ): Promise<{ computerId?: string } | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return null;
    const request = { param: { spaceId }, json };
    return readJsonResponse(
      api.sendUntilAnswered((options) => api.rpc.post(route, request, options)),
    );
  }

  private async deleteMembership(computerId: string, spaceId: string | null): Promise<boolean> {
    const id = await this.membershipId(computerId, spaceId);
    if (id) await this.runtime.db.delete("computer_space_memberships", "id = ?", [id]);
    return id !== null;
  }

  private async membershipId(computerId: string, spaceId: string | null): Promise<string | null> {
    if (!spaceId) return null;
    const [membership] = await this.runtime.db.getAll(...selectMembershipId(computerId, spaceId));
    return membership ? String(membership.id) : null;
  }

  private nameOf(computerId: string): string {
    return this.runtime.computerSettings.computerLabelMap.get(computerId) ?? t`computer`;
  }
}
