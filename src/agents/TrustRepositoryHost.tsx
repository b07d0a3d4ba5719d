/*
 * Shows the operator one question about a repository's settings and passes the choice back through
 * `answer`. The request comes from `settingsQuestions` and carries the repository and three lists
 * of effects, each of which appears only if it has entries. Cancelling and closing both answer
 * null, which keeps a dismissed dialog apart from the two real choices, "trust" and "without".
 */
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Button } from "../components/ui/Button.js";
import { Dialog } from "../components/ui/Dialog.js";
import { Log } from "../components/ui/Log.js";
import { pathName } from "../lib/pathName.js";
import { useQuestions } from "../lib/questions.js";
import { settingsQuestions } from "./trustRepository.js";

/** Asks whether Claude Code may use what a repository brings for it. */
export function TrustRepositoryHost() {
  const question = useQuestions(settingsQuestions.register, null);
  if (!question) return null;
  // `number` becomes the dialog's key, so a question with another number mounts a new dialog
  // instead of inheriting the state of the one before.
  const { number, request, answer } = question;
  const { repository, starts, sets, checks } = request;
  return (
    <Dialog
      key={number}
      open
      role="alertdialog"
      title={`Do you trust ${pathName(repository)}?`}
      onClose={() => answer(null)}
      footer={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button onClick={() => answer("trust")}>Trust this repository</Button>
          <Button kind="primary" onClick={() => answer("without")}>
            Start without its settings
          </Button>
        </>
      }
    >
      <p>
        It brings settings for Claude Code. They can start programs on this computer and send your
        sign-in to another server.
      </p>
      <Effects title="It would start" lines={starts} />
      <Effects title="It would set" lines={sets} />
      <Effects title="Claude Code could run its checks without asking" lines={checks} />
      <p className="hint">
        Without its settings, Claude Code doesn’t read the rules in the repository’s AGENTS.md or
        CLAUDE.md either, and may not run its checks or install its packages. You can change your
        answer where a task is started.
      </p>
    </Dialog>
  );
}

/**
 * Each entry is converted before the join, so the line breaks that separate the entries are not
 * themselves converted. An empty list shows no heading either.
 */
function Effects({ title, lines }: { title: string; lines: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <section>
      <p>{title}</p>
      <Log aria-label={title}>{lines.map(withHiddenAsCodes).join("\n")}</Log>
    </section>
  );
}
