/*
 * Accepts connect and disconnect calls without opening a connection.
 */
import { EmptyModule } from "../runtime-module.ts";

export class MuxPlaceholder extends EmptyModule {
  connect(_spaceId: string, _computerId?: string) {}

  disconnect() {}
}
