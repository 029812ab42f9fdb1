import { expectOkResponse } from "../../../ground/api/responses.ts";

/** Fails with the service's own words, or else with these. */
export function requireOk(request: Promise<Response>, failure: string): Promise<void> {
  return expectOkResponse(request, (status) => `${failure} (HTTP ${status})`);
}
