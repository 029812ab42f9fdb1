/*
 * Accepts a toggle of the bar and changes nothing.
 */
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

export class BookmarksPlaceholder extends EmptyModule {
  toggleBarVisible() {}
}
