import { PeekSnapshotBackdrop, type TabPictureProps } from "./peek-snapshot-backdrop.tsx";
import { TabRestoreCover } from "./tab-restore-cover.tsx";

/** What stands in for the content of a tab while that can't be seen. */
export function TabPictures(props: TabPictureProps) {
  return (
    <>
      <TabRestoreCover {...props} />
      <PeekSnapshotBackdrop {...props} />
    </>
  );
}
