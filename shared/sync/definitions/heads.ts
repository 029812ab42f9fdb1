/** All that a page needs to know of a stream, which it only asks for. */
export interface StreamHead {
  name: string;
  /** 1 is sent first, and belongs to streams that everyone has. */
  priority: 1 | 2 | 3;
}

export const streamHeads = {
  spaceInfo: { name: "space_info", priority: 1 },
  userSpacesStream: { name: "user_spaces_stream", priority: 1 },
  computerRegistry: { name: "computer_registry", priority: 1 },
  computerLiveState: { name: "computer_live_state", priority: 1 },
  userSettings: { name: "user_settings", priority: 1 },
  driveIndex: { name: "drive_index", priority: 1 },
  driveItemById: { name: "drive_item_by_id", priority: 2 },
  bookmarks: { name: "bookmarks", priority: 1 },
  browserDownloads: { name: "browser_downloads", priority: 2 },
  appsOwned: { name: "apps_owned", priority: 1 },
  appsInstalled: { name: "apps_installed", priority: 1 },
  appsStoreListed: { name: "apps_store_listed", priority: 3 },
  spaceData: { name: "space_data", priority: 1 },
  browserHistoryUrlsByMonth: { name: "browser_history_urls_by_month", priority: 2 },
  browserHistoryVisitsByWeek: { name: "browser_history_visits_by_week", priority: 2 },
  browserHistoryVisitsForUrl: { name: "browser_history_visits_for_url", priority: 3 },
  automations: { name: "automations", priority: 1 },
  threadSidebarHeads: { name: "thread_sidebar_heads_auto", priority: 2 },
  threadUserState: { name: "thread_user_state_auto", priority: 2 },
  threadMeta: { name: "thread_meta", priority: 2 },
  threadDetail: { name: "thread_detail", priority: 3 },
  threadActivity: { name: "thread_activity", priority: 3 },
  turnChangePathDetail: { name: "turn_change_path_detail", priority: 3 },
} satisfies Record<string, StreamHead>;

/** Root turns of one `root_page` of a thread: turns 1 to 10 are page 0. */
export const ROOT_PAGE_SIZE = 10;

/** Segment orders of one `activity_page` of a message: orders 0 to 39 are page 0. */
export const ACTIVITY_PAGE_SIZE = 40;
