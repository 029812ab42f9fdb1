import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { testRuntime } from "../testing.ts";
import { PreviewStore } from "./preview-store.ts";

function start(...answers: Response[]) {
  const paths: string[] = [];
  let tokens = 0;
  const session = observable({ user: { id: "ada" } });
  const space = observable({ currentSpaceId: "s" });
  const store = new PreviewStore(
    testRuntime({
      session,
      space,
      db: { getAll: async () => [{ space_id: "s" }] },
      api: {
        fetch: async (path: string) => {
          if (path.startsWith("/spaces/s/file-host/token?")) {
            return Response.json({ origin: "http://c.localhost", token: `t${++tokens}` });
          }
          paths.push(path);
          return answers.shift() as Response;
        },
      },
    }),
  );
  store.init();
  return { store, paths, session, space };
}

test("loads a file once, and again after a failure", async () => {
  const uri = "tovane://file/c/a%20b.png";
  const { store, paths } = start(new Response("", { status: 502 }), new Response("abc"));
  await Promise.all([store.loadPreview(uri), store.loadPreview(uri)]);
  expect(store.getPreview(uri)).toMatchObject({ loading: false, error: "Server error (502)" });
  await store.loadPreview(uri);
  await store.loadPreview(uri);
  expect(store.getPreview(uri)?.error).toBeUndefined();
  expect(store.getPreview(uri)?.html).toBe("data:image/png;base64,YWJj");
  expect(paths).toEqual(["/spaces/s/fs/c/a%20b.png", "/spaces/s/fs/c/a%20b.png"]);
});

test("shows the next user nothing that the last one asked for", async () => {
  const uri = "tovane://file/c/a.md";
  const { store, session } = start(new Response("secret"));
  const load = store.loadPreview(uri);
  runInAction(() => {
    session.user = { id: "bob" };
  });
  await load;
  expect(store.getPreview(uri)).toBeUndefined();
});

test("shows in the next space no file of the last one", async () => {
  const uri = "tovane://file/main/a.md";
  const { store, space } = start(new Response("of home"), new Response("of work"));
  await store.loadPreview(uri);
  runInAction(() => {
    space.currentSpaceId = "work";
  });
  await store.loadPreview(uri);
  expect(store.getPreview(uri)?.html).toBe("of work");
});

test("tells which fields of a form are private", async () => {
  const uri = "tovane://file/c/a.html";
  const form = `<form><input name="pin" type='password'><input type="hidden" name="x"><textarea name="note">`;
  const { store } = start(new Response(form));
  await store.loadPreview(uri);
  expect([store.getSecretCount(uri), store.getHasMismatch(uri)]).toEqual([1, true]);
  store.setFieldClassification(uri, "note", true);
  expect(store.getSecretCount(uri)).toBe(2);
});

test("gives a document a new address when it comes back into view, and never while it stays", async () => {
  const uri = "tovane://file/c/a.html";
  const { store } = start(new Response("<h1>a</h1>"));
  const addressAfter = async (release: () => void) => {
    await vi.waitFor(() => expect(store.getPreview(uri)?.src).toMatch(/^http/));
    release();
    return store.getPreview(uri)?.src;
  };
  const first = store.retainPreview(uri);
  expect(await addressAfter(store.retainPreview(uri))).toBe("http://c.localhost/a.html?t=t1");
  expect(await addressAfter(store.retainPreview(uri))).toBe("http://c.localhost/a.html?t=t1");
  first();
  const later = store.retainPreview(uri);
  expect(store.getPreview(uri)?.src).toBe("");
  expect(await addressAfter(later)).toBe("http://c.localhost/a.html?t=t2");
});
