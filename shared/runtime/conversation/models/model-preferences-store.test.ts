/*
 * Runs the store of model preferences with a fake service whose answers each test releases by
 * hand, so that it can look at the state before, between and after them. Opening a space puts a
 * request in a queue, and `serve` settles the oldest one. The tests then read the store, the
 * stored default or the rows of the picker, which come from the real `modelOptions`. Order
 * matters: a request must be waiting before `serve` is called, or its answer goes nowhere.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { memoryStorage } from "../../testing.ts";
import { runtimeWithSettings } from "../../workspace/preferences/testing.ts";
import type { ServiceModel } from "./model-catalog.ts";
import { AUTO_MODEL_PROVIDER, DEFAULT_MODEL_ID } from "./model-ids.ts";
import { modelOptions } from "./model-options.ts";
import { recommendationText } from "./model-recommendations.ts";

const model = (id: string, name: string, more: Partial<ServiceModel> = {}): ServiceModel => ({
  id,
  name,
  provider: "p",
  ...more,
});

/**
 * Starting two stores with one `entries` map lets the second read what the first has stored, as
 * after a reload.
 */
function start(entries = new Map<string, string>()) {
  const requests: ((response: Response) => void)[] = [];
  // It has to be observable, since the store fetches again when a reaction sees the space change.
  const space = observable({ currentSpaceId: "s1" });
  const api = { fetch: () => new Promise<Response>((resolve) => requests.push(resolve)) };
  const parts = runtimeWithSettings({ api, space }, { storage: memoryStorage(entries) });
  const store = parts.runtime.modelPreferences;
  store.init();
  /** Answers the oldest request with a list, or fails it with a status. */
  const serve = async (models: ServiceModel[] | number) => {
    const isList = Array.isArray(models);
    const response = new Response(null, { status: isList ? 200 : models });
    response.json = vi.fn(async () => ({ models }));
    requests.shift()?.(response);
    // Lets the promise chain of the fetch run to its end, so that a test sees the store after the
    // answer was taken.
    await new Promise((resolve) => setImmediate(resolve));
  };
  const openSpace = (id: string) => runInAction(() => (space.currentSpaceId = id));
  const shown = () => modelOptions(parts.runtime).found.map(({ id }) => id);
  return { ...parts, store, entries, serve, openSpace, shown };
}

test("offers the featured models until the service has answered", () => {
  const names = modelOptions(start().runtime).all.map(({ name }) => name);
  // The ranks behind this order are 0, 1, 10, 50 and 10000: Opus 4.7 has a text but is not
  // recommended.
  expect(names).toEqual(["Auto", "Grok 4.7", "Grok 4.5", "Claude Sonnet 4.6", "Claude Opus 4.7"]);
});

test("orders the list, shows one model for each label, and searches what it says of them", async () => {
  const { store, serve, shown } = start();
  await serve([
    model("a/plain", "A plain one"),
    model("b/auto", "auto"),
    model("a/qwen-9", "Qwen"),
    model("a/luna", "LUNA"),
    model("openrouter/auto", "Router"),
    model("openai/gpt-5.6-luna", "OpenAI: Luna"),
    model("auto", "Other", { effortOptions: ["low"], costTierOptions: ["low"] }),
    model("a/kimi-k3", "Kimi"),
    model("a/kimi-k3", "Kimi again"),
  ]);
  // "OpenAI: Luna" is shortened to "Luna" and takes the place of "LUNA", as rank 20 beats 10000.
  // "b/auto" loses to Auto in the same way. Qwen precedes the plain model, for which no text is
  // known.
  expect(shown()).toEqual(["auto", "openai/gpt-5.6-luna", "a/kimi-k3", "a/qwen-9", "a/plain"]);
  expect(store.composerTriggerLabel("openrouter/auto")).toBe("Auto · Low");
  store.searchInput.setText(" CHEAP ");
  // The word is found in the recommendation text, "Cheapest GPT-5.6 tier", and not in the name.
  expect(shown()).toEqual(["openai/gpt-5.6-luna"]);
});

test("answers the effort and cost tier that hold for a model", async () => {
  const { store, serve, answer } = start();
  const options = ["low", "high"];
  await serve([
    model("a/x", "X", {
      effortOptions: options,
      costTierOptions: options,
      defaultCostTier: "high",
    }),
  ]);
  answer({ default_model_id: "a/x", effort_by_model: '{"a/x":"max"}' });
  // The stored "max" is not among the options and the model names no default effort, so the first
  // option counts. The tier has a default, "high".
  expect(store.composerTriggerLabel()).toBe("X · Strong · Low");
  store.setEffortFor("a/x", "high");
  store.setEffortFor("a/x", "medium");
  store.setCostTierFor("a/x", "low");
  // "medium" is not offered, so setting it was ignored and "high" stayed.
  expect(store.composerTriggerLabel()).toBe("X · Cheap · High");
  expect(store.composerTriggerLabel("b/new-model-4-1")).toBe("New Model 4.1");
});

test("replaces a default only when a list of the service lacks it", async () => {
  const { runtime, store, serve, openSpace, answer } = start();
  answer({ default_model_id: "a/x" });
  await serve([model("a/x", "X")]);
  openSpace("s2");
  await serve([]);
  openSpace("s3");
  await serve(500);
  // Neither an empty list nor a failed fetch is fresh, so neither can show that the model is gone.
  expect(runtime.userPreferences.defaultModelId).toBe("a/x");
  expect(store.error).toBe("Model catalog failed: 500");

  // Not awaited, because the fetch cannot end before the `serve` that follows.
  void store.refreshModelCatalog();
  await serve([model("a/y", "Y")]);
  expect([runtime.userPreferences.defaultModelId, store.error]).toEqual([DEFAULT_MODEL_ID, null]);

  const write = vi.spyOn(runtime.userPreferences, "setDefaultModelId");
  void store.refreshModelCatalog();
  await serve([model("a/y", "Y")]);
  // The built-in default is missing from this list too; without its exemption it would be written
  // again after each fetch.
  expect(write).not.toHaveBeenCalled();
});

test("keeps a chosen model until a fresh list with more than Auto lacks it", async () => {
  const { store, serve, openSpace, answer } = start();
  const chosen = "large:latest";
  answer({ default_model_id: chosen });
  expect(store.getDefaultModelId()).toBe(chosen);
  await serve([model("small", "Small")]);
  // The answer is "auto" because the list lacks the built-in default as well.
  expect([store.isGone(chosen), store.getDefaultModelId()]).toEqual([true, "auto"]);

  answer({ default_model_id: chosen });
  openSpace("s2");
  // The provider matters: with the "p" of the helper this row would count as a known model, and
  // the choice as gone.
  await serve([model("auto", "Auto", { provider: AUTO_MODEL_PROVIDER })]);
  expect(store.getDefaultModelId()).toBe(chosen);
  // The copy of its list is older than the choice.
  openSpace("s1");
  await serve(500);
  expect(store.getDefaultModelId()).toBe(chosen);
});

test("replaces an unknown default also when the settings are read after the list", async () => {
  const { runtime, serve, answer } = start();
  await serve([model("a/x", "X")]);
  answer({ default_model_id: "a/gone" });
  // The check waits until the row of settings is there, then runs against the list that came
  // first.
  expect(runtime.userPreferences.defaultModelId).toBe(DEFAULT_MODEL_ID);
});

test("keeps a list for each space, and drops one that arrives after its space was left", async () => {
  const { entries, store, serve, openSpace, shown } = start();
  openSpace("s2");
  await serve([model("a/late", "Late")]);
  // The answer belonged to "s1", so it is neither stored nor shown, and the request of "s2" is
  // still running.
  expect([entries.size, store.loading]).toEqual([0, true]);
  await serve([model("a/x", "X"), model("a/x-preview", "Preview")]);
  // Both have the same rank, so the names decide: "Preview" before "X".
  expect(shown()).toEqual(["auto", "a/x-preview", "a/x"]);

  const next = start(entries);
  next.openSpace("s2");
  await next.serve(500);
  await next.serve(500);
  // Both requests failed, so these rows can only come from the stored copy.
  expect(next.shown()).toEqual(["auto", "a/x-preview", "a/x"]);
});

test("says of a model what its first matching row says", () => {
  expect(recommendationText("XAI/grok-4.3")).toBe("Earlier Grok — prefer 4.5 for agent work");
});
