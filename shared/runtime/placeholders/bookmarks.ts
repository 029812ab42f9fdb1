/*
 * Accepts a request to toggle the bar and changes nothing.
 */
import { EmptyModule } from "../runtime-module.ts";

export class BookmarksPlaceholder extends EmptyModule {
  toggleBarVisible() {}
}
