/*
 * Stands in for the drawer of a task that is no longer in the list. The scan errors decide between
 * two explanations: the task may have been left out because the board is too large, or its file is
 * gone. In both cases the way on is the Record.
 */
import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Drawer } from "../components/ui/Drawer.js";
import { useGoTo } from "../lib/goTo.js";
import { leftOutTasks } from "./boardStatus.js";
import { useBoard } from "./useBoard.js";

interface Props {
  taskId: string;
  /**
   * Passed in by the caller, as this component looks up nothing about the task itself.
   */
  title: string;
  onClose: () => void;
}

/**
 * Shown when a task's file disappears while the task is open. If the file comes back, so does the
 * task.
 */
export function GoneTask({ taskId, title, onClose }: Props) {
  const goTo = useGoTo();
  // The selector returns a boolean, so other changes to the board don't draw the drawer again.
  const isCut = useBoard((board) => leftOutTasks(board.scanErrors) !== undefined);
  return (
    <Drawer open modal={false} onClose={onClose} title={title} closeLabel="Close story">
      <Block heading="Where this stands">
        <Banner
          role="alert"
          tone="pending"
          title={
            isCut ? `${taskId} isn’t listed any more` : `${taskId} isn’t on the board any more`
          }
          action={
            <Button small onClick={() => goTo("/chain")}>
              Open the Record
            </Button>
          }
        >
          <p>
            {isCut
              ? "It can be one of the older tasks that were left out of the list."
              : "Its file was removed or renamed."}{" "}
            What was recorded of it is still on the Record.
          </p>
        </Banner>
      </Block>
    </Drawer>
  );
}
