import { t } from "@lingui/core/macro";
import { actorIdOf } from "../../../types/active-session.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type PagePlace, placeInSpace } from "./page-place.ts";

/** Whose cookies the pages of a space have on this device, for each of its users. */
export class SpacePlaces {
  /** Names the profiles of this device, once a page has needed one. */
  private deviceKey: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly getDeviceKey: () => Promise<string>,
  ) {}

  async find(spaceId: string): Promise<PagePlace> {
    this.deviceKey ??= await this.getDeviceKey();
    const place = this.known(spaceId);
    if (!place) throw new Error(t`No space is open.`);
    return place;
  }

  /** Null before the first page. */
  known(spaceId: string): PagePlace | null {
    const { activeSession } = this.runtime.session;
    if (!activeSession || !this.deviceKey) return null;
    return placeInSpace(actorIdOf(activeSession), this.deviceKey, spaceId);
  }
}
