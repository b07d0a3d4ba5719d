import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";

interface Props {
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  onRefresh: () => void;
}

/** Says why the board can't be read. The open drawer covers the same notice on its page. */
export function LockInDrawer({ ops, boardFolderPath, onRefresh }: Props) {
  return (
    ops === null && (
      <BoardWriteBlockedBanner folderPath={boardFolderPath} trigger={null} onCleared={onRefresh} />
    )
  );
}
