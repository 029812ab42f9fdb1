/*
 * Sample fields for choosing what an agent may use, for creating its profile and for picking a
 * model. Small lists and base objects come first, and the exported map slices or spreads them into
 * named variants beside the frame options of the panel. The panels are imported as types and serve
 * to check the fields.
 */
import type { AccessOption } from "#shared/runtime/conversation/agents/access-options.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { ModelSelectPanel } from "../../components/model-picker/model-select-panel.tsx";
import type { AgentAccess } from "../../overlay/dialogs/agent-access.tsx";
import type { AgentProfile } from "../../overlay/dialogs/agent-profile.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * The rows lose detail on the way down: the third has no provider key and the fourth has no
 * subtitle either. In the apps variant slice(0, 1) puts Mail under added and slice(1) leaves three
 * rows, which with the three skills makes six available.
 */
const apps: AccessOption[] = [
  { id: "mail", label: "Mail", subtitle: "ada@example.com", providerKey: "gmail" },
  { id: "issues", label: "GitHub", subtitle: "ada", providerKey: "github" },
  { id: "trains", label: "Timetables", subtitle: "Trains and when they leave" },
  { id: "looms", label: "Looms" },
];

/**
 * The label doubles as the id, so two equal labels would give two equal ids. "Book trains" gets
 * the subtitle "What there is to know to book trains".
 */
const skills: AccessOption[] = ["Book trains", "Read timetables", "Write letters"].map((label) => ({
  id: label,
  label,
  subtitle: `What there is to know to ${label.toLowerCase()}`,
}));

/**
 * The const assertion keeps stage a literal; the variants by hand and refused override it with
 * "manual".
 */
const profile = { stage: "choose", draft: null, busy: false, error: null } as const;

/**
 * What the two model rows share. It is spread first, so that Deep can turn recommended on after
 * it.
 */
const model = {
  description: "For work that takes many steps",
  contextWindow: 200_000,
  costTierOptions: null,
  effectiveCostTier: null,
  recommended: false,
};

/**
 * In the model menu, selectedModelId must equal the modelId of a row, here "deep". That row also
 * has an effective effort of "medium" while pickerEffort is "high", so the two values can be told
 * apart on screen. Quick has null for both its options and its effort.
 */
export const agentPanels = {
  [PanelContentKey.AgentAccess]: panelSample<typeof AgentAccess>(
    { kind: "modal", maxWidth: 600 },
    {
      apps: {
        kind: "apps",
        agentName: "Ada",
        added: apps.slice(0, 1),
        available: [...apps.slice(1), ...skills],
      },
      skills: { kind: "skills", agentName: "Ada", added: skills, available: [] },
      computers: {
        kind: "computers",
        agentName: "Ada",
        added: [{ id: "office", label: "Office", subtitle: "Cloud computer", iconName: "cloud" }],
        available: [],
      },
      "no browsers": { kind: "browsers", agentName: "Ada", added: [], available: [] },
    },
  ),
  [PanelContentKey.AgentProfile]: panelSample<typeof AgentProfile>(
    { kind: "modal", maxWidth: 440 },
    {
      description: profile,
      sending: { ...profile, busy: true },
      "by hand": { ...profile, stage: "manual" },
      refused: { ...profile, stage: "manual", error: "The name is taken." },
    },
  ),
  [PanelContentKey.ModelSelectPanel]: panelSample<typeof ModelSelectPanel>(
    { kind: "menu", surface: "bare", side: "top", minWidth: 280 },
    {
      models: {
        width: 280,
        selectedModelId: "deep",
        pickerEffort: "high",
        searchPlaceholder: "Search models",
        rows: [
          {
            ...model,
            modelId: "deep",
            label: "Deep",
            title: "Deep 2",
            effortOptions: ["low", "medium", "high"],
            effectiveEffort: "medium",
            recommended: true,
          },
          {
            ...model,
            modelId: "quick",
            label: "Quick",
            title: "Quick 2",
            effortOptions: null,
            effectiveEffort: null,
          },
        ],
      },
    },
  ),
};
