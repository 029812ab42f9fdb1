import { action, observable, observableRef } from "mobx";
import type { OpenApp } from "../open-app.ts";
import { realMode, reviewScenarioById } from "./review-scenarios.ts";
import { SampleApp } from "./sample-app.ts";

/** Puts samples in the place of an app, in which every action is only told of. The app itself goes on behind them. */
export class AppReviewMock {
  /** Null while the app itself shows. */
  @observableRef accessor sample: SampleApp | null = null;
  @observable accessor lastAction: string | null = null;

  constructor(private readonly app: OpenApp) {}

  get mode(): string | null {
    return this.sample?.scenario.id ?? null;
  }

  @action setMode(id: string) {
    const scenario = reviewScenarioById(id);
    if (!scenario && id !== realMode) throw new Error(`Unknown Build review state: ${id}`);
    this.sample = scenario ? new SampleApp(this, this.app, scenario) : null;
    this.lastAction = null;
  }

  @action simulate(label: string) {
    this.lastAction = `Simulated: ${label}`;
  }

  @action refuse(label: string) {
    this.lastAction = `Disabled in review mode: ${label}`;
  }
}
