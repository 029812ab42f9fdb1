import type { AppRuntime } from "../app-runtime.ts";
import { AppCheckoutComputer } from "./app-checkout-computer.ts";
import { AppDetails } from "./app-details.ts";
import { AppTabData } from "./app-tab-data.ts";

/** An app that a tab shows. Its parts reach each other through it; another app is another object. */
export class OpenApp {
  readonly data: AppTabData;
  readonly details: AppDetails;
  readonly computer: AppCheckoutComputer;

  constructor(
    readonly runtime: AppRuntime,
    /** The id of the tab. */
    readonly tabId: string,
    readonly spaceId: string,
    /** The app's item in the drive. */
    readonly appId: string,
  ) {
    this.data = new AppTabData(runtime, appId);
    this.details = new AppDetails(this.data);
    this.computer = new AppCheckoutComputer(runtime, this);
  }

  init() {
    this.data.init();
  }

  close() {
    this.data.close();
  }

  get name(): string {
    return this.data.name ?? "App";
  }
}
