import type { Messages } from "@lingui/core";
import { i18n } from "./i18n.ts";
import { DEFAULT_LOCALE, matchLocale } from "./supported-locales.ts";

/** The translated messages of a language by id. */
export type MessageCatalog = Messages;

type CatalogLoader = () => Promise<{ messages: MessageCatalog }>;

const catalogFiles = import.meta.glob<{ messages: MessageCatalog }>("../../locales/*.po");

export const CATALOG_LOADERS: Record<string, CatalogLoader> = Object.fromEntries(
  Object.entries(catalogFiles).map(([path, load]) => [path.replace(/^.*\/|\.po$/g, ""), load]),
);

const CATALOG_CACHE = new Map<string, MessageCatalog>([[DEFAULT_LOCALE, {}]]);

/** Counts the activations, so that a catalogue that loads slowly does not undo a later choice. */
let activations = 0;

export function hasCatalog(code: string): boolean {
  return CATALOG_CACHE.has(code) || code in CATALOG_LOADERS;
}

/** The locale that activation uses for a language tag. */
export function resolveLocale(tag: string | null | undefined): string {
  const match = matchLocale(tag, true);
  return hasCatalog(match) ? match : DEFAULT_LOCALE;
}

/**
 * Makes the locale nearest to the tag the active one and answers its code. With a loaded catalogue
 * this has happened when the call returns; a catalogue that fails to load changes nothing.
 */
export async function activateLocale(tag: string | null | undefined): Promise<string> {
  const code = resolveLocale(tag);
  const activation = ++activations;
  let catalog = CATALOG_CACHE.get(code);
  if (!catalog) {
    catalog = (await (CATALOG_LOADERS[code] as CatalogLoader)()).messages;
    CATALOG_CACHE.set(code, catalog);
  }
  if (activation === activations && code !== i18n.locale) {
    i18n.loadAndActivate({ locale: code, messages: catalog });
  }
  return code;
}

const retryMs = 5000;

/**
 * Makes the locale active as soon as its catalogue can be loaded, unless another is asked for by then. `onDelay` hears
 * why it does not come at once.
 */
export async function activateWhenLoaded(
  tag: string | null | undefined,
  onDelay?: (error: unknown) => void,
): Promise<void> {
  for (let isFirst = true; ; isFirst = false) {
    const loading = activateLocale(tag);
    const activation = activations;
    try {
      await loading;
      return;
    } catch (error) {
      if (isFirst && activation === activations) onDelay?.(error);
    }
    await new Promise((resolve) => setTimeout(resolve, retryMs));
    if (activation !== activations) return;
  }
}

/** Activates the page's first locale: the stored one, else the device's, and English while that can't be loaded. */
export async function bootstrapLocale(
  readStored: () => string | null,
  detectDevice: () => string | null,
): Promise<void> {
  const tag = readStored() ?? detectDevice();
  try {
    await activateLocale(tag);
  } catch (error) {
    console.error("[locale] loading the catalogue failed:", error);
    await activateLocale(DEFAULT_LOCALE);
    void activateWhenLoaded(tag);
  }
}
