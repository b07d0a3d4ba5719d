import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { type ComponentProps, StrictMode } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testPacket } from "../board/testing/packets.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { AgentWorkspace } from "./AgentWorkspace.js";

const packet = testPacket("TASK-0042", "IN_PROGRESS");
const live = runRecord("r-live", { status: "running", exitCode: null, pid: 7, tail: "first\n" });

type Props = ComponentProps<typeof AgentWorkspace>;

beforeEach(() => vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

function Workspace(props: Partial<Props>) {
  return (
    <StrictMode>
      <MemoryRouter>
        <AgentWorkspace
          folderPath="c:/board"
          packets={[packet]}
          packetsById={new Map([[packet.id, packet]])}
          runs={[live]}
          observed
          lastSnapshotAt={1_000_000}
          error={null}
          available
          boardError={null}
          boardErrorSource="tasks"
          onRefresh={() => {}}
          overrideAcceptedTaskIds={new Set()}
          {...props}
        />
      </MemoryRouter>
    </StrictMode>
  );
}

const panel = () => screen.getByRole("article");
const press = async (name: string) => {
  const button = screen.getByRole("button", { name });
  button.focus();
  await act(async () => fireEvent.click(button));
};

test("shows data older than ten seconds as outdated, even if nothing arrives", () => {
  render(<Workspace />);
  screen.getByText("Supervisor connected");
  screen.getByText("1 active");
  within(panel()).getByText("Running");

  act(() => void vi.advanceTimersByTime(12_000));
  screen.getByText("Updates interrupted");
  screen.getByText("Active count unconfirmed");
  within(panel()).getByText("Last seen: Running");
});

test("updates the note about a stop with the run, and keeps the focus in its panel", async () => {
  const onStop = async () => true;
  const { rerender } = render(<Workspace onStop={onStop} />);
  await press("Stop");
  within(panel()).getByText("Stop request accepted. Waiting for supervisor status.");
  within(panel()).getByText("Running");

  await act(async () =>
    rerender(<Workspace onStop={onStop} runs={[{ ...live, status: "killed" }]} />),
  );
  within(panel()).getByText("Supervisor reports the process stopped.");
  expect(document.activeElement).toBe(panel());
});

test("explains a failed stop until the run has ended", async () => {
  const onStop = async () => {
    throw new Error("Error invoking remote method 'run:stop': Error: The disk is gone.");
  };
  const { rerender } = render(<Workspace onStop={onStop} />);
  await press("Stop");
  screen.getByText("The stop request didn't go through.");
  screen.getByText("The disk is gone.");
  rerender(<Workspace onStop={onStop} runs={[{ ...live, status: "exited", exitCode: 0 }]} />);
  expect(screen.queryByText("The stop request didn't go through.")).toBeNull();
});

test("says that an agent keeps running over the start brake only while it does", () => {
  const warned = { ...live, usageWarning: "This agent keeps running — warned, not stopped." };
  const { rerender } = render(<Workspace runs={[warned]} />);
  within(panel()).getByText(warned.usageWarning);
  rerender(<Workspace runs={[{ ...warned, status: "exited", exitCode: 0 }]} />);
  expect(within(panel()).queryByText(warned.usageWarning)).toBeNull();
});

test("freezes paused output while the run continues to print", async () => {
  const { rerender } = render(<Workspace />);
  const output = () => screen.getByLabelText("Output from codex").textContent;
  await press("Pause scroll");
  rerender(<Workspace runs={[{ ...live, tail: "second\n", logBytes: 9000 }]} />);
  expect(output()).toBe("first\n");
  screen.getByText(/9,000 bytes in log/);
  await press("Follow output");
  expect(output()).toBe("second\n");
});

test("says why a run was refused, without credentials", () => {
  const failureReason = "Not started: the key sk-ant-REDACTED_ABCDEFGHIJKLMNOP was refused.";
  render(
    <Workspace runs={[runRecord("r", { status: "failed", exitCode: null, failureReason })]} />,
  );
  const note = within(panel()).getByText(/^Not started: the key/).textContent;
  expect(note).not.toContain("ABCDEFGHIJKLMNOP");
});

test("resets selection and search for another board", async () => {
  const { rerender } = render(<Workspace />);
  await press("Focus codex TASK-0042");
  screen.getByText("Recorded work · TASK-0042");
  expect(screen.getByLabelText("Agents").contains(document.activeElement)).toBe(true);
  fireEvent.change(screen.getByLabelText("Search tasks and agents"), { target: { value: "zz" } });
  screen.getByText("No runs match this view");
  rerender(<Workspace folderPath="/other" runs={[]} />);
  expect(screen.getByLabelText("Search tasks and agents")).toHaveProperty("value", "");
  screen.getByText("No agent is running.");
});

test("stays with the run on screen when another one begins, and after its end", async () => {
  const taskControls = ({ id }: { id: string }) => <p>Controls of {id}</p>;
  const { rerender } = render(<Workspace taskControls={taskControls} />);
  await press("Focus view");
  screen.getByText("Controls of TASK-0042");
  const other = testPacket("TASK-0043", "IN_PROGRESS");
  const packets = [packet, other];
  const known = {
    taskControls,
    packets,
    packetsById: new Map(packets.map((one) => [one.id, one])),
  };
  const begun = { ...live, runId: "r-new", taskId: other.id };
  rerender(<Workspace {...known} runs={[begun, live]} />);
  screen.getByText("Controls of TASK-0042");
  await press("Active");
  rerender(<Workspace {...known} runs={[begun, { ...live, status: "exited", exitCode: 0 }]} />);
  screen.getByText("Controls of TASK-0042");
});
