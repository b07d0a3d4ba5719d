import { runProgram } from "../../main/platform/processes.js";
import { makeFolder } from "../../main/platform/testing/folders.js";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { builtProgram } from "../testing/hookCalls.js";

benchLimit("A command that the guard lets pass, beside Node.js alone", 2, async () => {
  const board = await makeFolder();
  const call = { tool_name: "Bash", tool_input: { command: "npm test | tail -20" }, cwd: board };
  const input = JSON.stringify(call);
  const [guard = 0, node = 1] = await medianMs(
    () => runProgram(builtProgram("corvane-hook"), ["pretooluse", "--board", board], { input }),
    () => runProgram(process.execPath, ["-e", "0"], { input }),
  );
  return guard / node;
});
