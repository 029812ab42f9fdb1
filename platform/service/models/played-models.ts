import { autoModel } from "./models.ts";

/** Signs replies while no model answers. */
export const scriptsModel = "tovane/scripts";

/** What clients may offer meanwhile. */
export const playedModels = [
  { id: autoModel, name: "Auto", provider: "tovane" },
  {
    id: scriptsModel,
    name: "Scripts",
    description: "Plays what was written beforehand: no model reads your messages.",
    provider: "tovane",
  },
];
