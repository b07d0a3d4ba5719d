/*
 * Plays through a comparison that outlives the component that started it. The bridge's compare
 * call is replaced by a promise that the test settles by hand, so the operator can switch between
 * two returns while the answer is pending. Both returns belong to one project with one recorded
 * decision, and the number of calls shows whether anything was paid for twice.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { projectsStore } from "../../project/projectsStore.js";
import { keepReturn } from "../state/comparedReturns.js";
import { DecisionComparison } from "./DecisionComparison.js";

afterEach(() => {
  cleanup();
  Reflect.deleteProperty(window, "tavrin");
});

test("an operator who leaves during a comparison finds its answer later, and pays once", async () => {
  // Does nothing until fleetCompare is called, which puts the promise's resolve here.
  let end = (_: object) => {};
  const fleetCompare = vi.fn(
    () =>
      new Promise<object>((resolve) => {
        end = resolve;
      }),
  );
  Object.assign(window, {
    tavrin: {
      hasHostedService: true,
      authStatus: async () => ({ signedIn: true }),
      fleetIsAuthConfigured: async () => true,
      fleetCredits: async () => ({ ok: true, wallet: {} }),
      fleetCompare,
    },
  });
  const { create, appendCanonDecision, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build" });
  appendCanonDecision(id, { decisionText: "Sort by name", alternatives: [], origin: "authored" });
  const project = get(id);
  if (!project) throw new Error("There is no project.");
  keepReturn("first", "Sorted by name.", project, "manual-return");
  keepReturn("second", "Sorted by size.", project, "manual-return");
  // Unmounting first stands for leaving the page, so nothing kept in component state survives from
  // one return to the next.
  const open = (artifactId: string) => {
    cleanup();
    render(<DecisionComparison project={project} artifactId={artifactId} />);
  };
  const press = async (name: RegExp) =>
    fireEvent.click(await screen.findByRole("button", { name }));

  open("first");
  await press(/^Check against/);
  // The component must have made its call before it is unmounted; otherwise end would still be the
  // empty function.
  await vi.waitFor(() => expect(fleetCompare).toHaveBeenCalledOnce());
  open("second");
  await press(/^Check against/);
  open("first");
  // The first return still shows its running comparison, and pressing the button again must not
  // start another.
  await press(/^Comparing against/);
  cleanup();
  // The answer arrives while nothing is mounted, so it has to be kept outside the component to be
  // found below.
  end({ ok: true, response: { synthesizedResponse: '{"contradictions":[]}' } });
  open("first");
  await screen.findByText("Compared against 1 recorded decision.");
  open("second");
  await screen.findByRole("button", { name: /^Check against/ });
  expect(screen.queryByText(/^Compared against/)).toBeNull();
  expect(fleetCompare).toHaveBeenCalledOnce();
});
