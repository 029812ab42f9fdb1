import type { Navigation } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";

export function createNavigation(tabs: EngineTabs): Navigation {
  return {
    navigate: (context, { url }) => tabs.run(context, (tab) => tab.navigate(url)),
    back: (context, leaving) => tabs.run(context, (tab) => tab.move(-1, leaving)),
    forward: (context, leaving) => tabs.run(context, (tab) => tab.move(1, leaving)),
    reload: (context, leaving) => tabs.run(context, (tab) => tab.move(0, leaving)),
    stop: (context) =>
      tabs.run(context, (tab) => {
        tab.view?.page.stop();
        return { ...tab.status };
      }),
  };
}
