/*
 * Turns a route pattern and its values into a request and hands it to the given `send`. The
 * parameter names are read from the route's literal type, so a call that lacks one does not
 * compile; filling the path checks the values again at run time. A verb fills the path first, then
 * adds the query, then lays method, headers and body over the caller's options. The response comes
 * back as `send` gives it, whatever its status.
 */
import { pathSegment, pathWithQuery } from "../../../url/api-path.ts";

/** The names behind the colons of a route such as "/spaces/:spaceId/git/:itemId/pull". */
type ParamName<Route> = Route extends `${string}/:${infer Rest}`
  ? Rest extends `${infer Name}/${infer Tail}`
    ? Name | ParamName<`/${Tail}`>
    : Rest
  : never;

interface RouteRequest {
  /** A name without a value is left out. */
  query?: Record<string, string | number | undefined>;
  json?: unknown;
}

/**
 * `method` and `body` are left out because the verb and `json` decide them.
 */
type RouteOptions = Omit<RequestInit, "method" | "body">;

/** A route with parameters needs a value for each. */
type RouteArguments<Route> = [ParamName<Route>] extends [never]
  ? [request?: RouteRequest, options?: RouteOptions]
  : [request: RouteRequest & { param: Record<ParamName<Route>, string> }, options?: RouteOptions];

type Verb = <Route extends `/${string}`>(
  route: Route,
  ...rest: RouteArguments<Route>
) => Promise<Response>;

/** Calls the service's routes by name: `rpc.delete("/spaces/:id", { param: { id } })`. */
export type RouteClient = Record<"get" | "post" | "put" | "patch" | "delete", Verb>;

export function createRouteClient(
  send: (path: string, init: RequestInit) => Promise<Response>,
): RouteClient {
  const verb = (method: string) =>
    (async (
      route: string,
      { param = {}, query = {}, json }: RouteRequest & { param?: Record<string, string> } = {},
      options: RouteOptions = {},
    ) => {
      // A copy, so the headers that the caller passed in stay as they were.
      const headers = new Headers(options.headers);
      if (json !== undefined) headers.set("Content-Type", "application/json");
      const path = withQuery(fillRoute(route, param), query);
      // The options are spread first so that they cannot override what follows. Without `json`,
      // stringify gives undefined and the request has no body.
      return send(path, { ...options, method, headers, body: JSON.stringify(json) });
    }) as Verb;

  return {
    get: verb("GET"),
    post: verb("POST"),
    put: verb("PUT"),
    patch: verb("PATCH"),
    delete: verb("DELETE"),
  };
}

function fillRoute(route: string, param: Record<string, string>): string {
  return route.replace(/(?<=\/):(\w+)/g, (_, name: string) => {
    const value = param[name];
    // An empty string counts as missing too: "/spaces/:id/git" would become "/spaces//git",
    // another path.
    if (!value) throw new Error(`${route} needs a value for ${name}.`);
    return pathSegment(value);
  });
}

function withQuery(path: string, query: NonNullable<RouteRequest["query"]>): string {
  // Only undefined is dropped; 0 and an empty string stay in the query.
  const given = Object.entries(query).filter(
    (pair): pair is [string, string | number] => pair[1] !== undefined,
  );
  return given.length > 0 ? pathWithQuery(path, Object.fromEntries(given)) : path;
}
