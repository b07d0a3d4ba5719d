import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Drawer } from "../components/ui/Drawer.js";
import { useGoTo } from "../lib/goTo.js";

interface Props {
  taskId: string;
  title: string;
  onClose: () => void;
}

/**
 * Shown when a task's file disappears while the task is open. If the file comes back, so does the
 * task.
 */
export function GoneTask({ taskId, title, onClose }: Props) {
  const goTo = useGoTo();
  return (
    <Drawer open modal={false} onClose={onClose} title={title} closeLabel="Close story">
      <Block heading="Where this stands">
        <Banner
          role="alert"
          tone="pending"
          title={`${taskId} isn’t on the board any more`}
          action={
            <Button small onClick={() => goTo("/chain")}>
              Open the Record
            </Button>
          }
        >
          <p>Its file was removed or renamed. What was recorded of it is still on the Record.</p>
        </Banner>
      </Block>
    </Drawer>
  );
}
