import models from "./models.json" with { type: "json" };

const isAutomatic = (id: string) => /(^|\/)auto$/.test(id);

const pickedModelId = models.find(({ id }) => !isAutomatic(id))?.id as string;

/** The model that is said to answer when the user has chosen this one, or none. */
export function answeringModel(chosenId: string | null): string {
  return chosenId && !isAutomatic(chosenId) ? chosenId : pickedModelId;
}
