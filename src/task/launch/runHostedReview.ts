/*
 * Sends what the operator last asked, together with the project and its plan, to the hosted
 * service and puts the answer into the project's chat. The work is registered for the project
 * first and then claimed among the browser's tabs; the review runs inside both. It reads the
 * project from the store, asks the boundary, posts a "sent" message and waits. The answer, good or
 * refused, is attached to that message by its id, so the message must be in the chat before the
 * answer arrives.
 */
import { boardClient } from "../../board/useBoard.js";
import { notify } from "../../lib/notify.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { runForProject } from "../../project/projectWork.js";
import { askFleetReview, fleetReviewResult } from "../hostedReview/fleetReview.js";
import {
  reviewLabel,
  reviewRefusedMessage,
  reviewSentMessage,
} from "../hostedReview/reviewMessages.js";
import { buildHostedReviewRequest } from "../hostedReview/reviewRequest.js";
import { classifyTransmission } from "../state/classifyTransmission.js";
import { keepReturn } from "../state/comparedReturns.js";
import { provenPlan, reconciledReturns } from "../state/provenPlan.js";
import { reviewInOneTab } from "../state/runningReview.js";
import type { TaskPageStore } from "../state/taskPageStore.js";
import { isAllowedByBoundary } from "./boundaryRecords.js";

/**
 * Lets the hosted service review a project. This continues when the operator leaves the page. Only
 * one review runs at a time for a project, whichever tab of a browser asks for it.
 */
export function runHostedReview(projectId: string, page: TaskPageStore): Promise<void> {
  return runForProject(projectId, "hostedReview", async () => {
    const isOnlyOne = await reviewInOneTab(projectId, () => review(projectId, page));
    if (!isOnlyOne) notify.info("Another tab is waiting for a review of this task already.");
  });
}

async function review(projectId: string, page: TaskPageStore): Promise<void> {
  // Cleared before the checks below, so the highlight of the next step goes away even if the
  // boundary then refuses the review.
  page.setState({ isResumePrimed: false });
  const project = projectsStore.getState().get(projectId);
  if (!project) return;
  // This comes before the chat and the request are touched, so a refusal here posts no message and
  // sends nothing.
  if (!(await isAllowedByBoundary(project, "hosted-review", "hosted provider lane"))) return;
  // The newest operator message wins: after "A", a reply and "B", the ask is "B". A chat without
  // operator messages falls back to the title.
  const ask = project.chat.findLast(({ role }) => role === "operator")?.body ?? project.title;
  const request = buildHostedReviewRequest(withProvenPlan(project, page), ask);
  const sent = reviewSentMessage(projectId, new Date());
  projectsStore.getState().appendChat(projectId, sent);
  const answer = await askFleetReview(request);
  // Taken after the wait, so the id, the label and the artifact's time all tell when the answer
  // came and not when it was asked for.
  const now = new Date();
  if (answer.ok) {
    // The kept return, the chat message and its artifact share this id, which ties them together.
    // Project "p1" at 5000 ms gives "m-synth-p1-5000".
    const id = `m-synth-${projectId}-${now.getTime()}`;
    const result = fleetReviewResult(answer.response);
    const { body } = result;
    keepReturn(id, body, project, "hosted-review");
    projectsStore.getState().answerChat(projectId, sent.id, {
      id,
      role: "corvane",
      label: reviewLabel(now),
      pill: { variant: "done", text: "Hosted review ready" },
      body,
      artifact: classifyTransmission({
        id,
        author: "corvane",
        createdAt: now.toISOString(),
        ...result,
      }),
    });
    return;
  }
  const refused = reviewRefusedMessage(projectId, answer, now);
  projectsStore.getState().answerChat(projectId, sent.id, refused);
}

/**
 * Puts the proven plan into a copy for the request. The stored project keeps its own plan, and
 * without a proven plan the project is passed on unchanged.
 */
function withProvenPlan(project: ProjectRecord, page: TaskPageStore): ProjectRecord {
  const { boardRead } = page.getState();
  const { packetsById } = boardClient.getState();
  const plan = provenPlan(project, boardRead, reconciledReturns.getState(), packetsById);
  return plan ? { ...project, plan } : project;
}
