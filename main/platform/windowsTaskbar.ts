/*
 * Changes a window's taskbar button and the application's jump list by running a PowerShell script
 * once for each request. The request travels as ASCII JSON through standard input, and the script
 * turns it back into an object and calls the shell's interfaces from embedded C#. A failure in the
 * script ends it with an error, which reaches the caller as a rejected promise.
 */
import path from "node:path";
import type { JumpListTask } from "./desktop.js";
import { runProgram } from "./processes.js";
import { windowsFolder } from "./processFacts.js";

/** A request to the Windows taskbar. Each member is independent. */
export interface TaskbarRequest {
  /** Groups windows and the jump list under one button. */
  applicationId: string;
  /**
   * An empty list counts as absent in the script's test, so the present jump list stays as it is.
   */
  jumpList?: readonly JumpListTask[];
  /** The process that owns the window whose button is meant. */
  windowOf?: number;
  /**
   * The script looks at this only when `windowOf` is given, because progress belongs to a window's
   * button.
   */
  progress?: "indeterminate" | "none";
}

/**
 * Has to cover PowerShell's start and the compiling of the embedded C#, which happen again for
 * each request.
 */
const TIME_LIMIT_MS = 30_000;

/**
 * Node.js can't call the necessary system interfaces, but PowerShell can. Its program text is
 * fixed. The request is passed through its input and never becomes part of the program.
 */
export async function askTaskbar(request: TaskbarRequest): Promise<void> {
  const powershell = path.win32.join(
    windowsFolder(),
    "System32\\WindowsPowerShell\\v1.0\\powershell.exe",
  );
  // `-EncodedCommand` takes Base64 of UTF-16LE text. This also spares the script's quotes and line
  // breaks any escaping on the command line.
  const program = Buffer.from(PROGRAM, "utf16le").toString("base64");
  // `-NoProfile` keeps the user's own startup scripts out, `-NonInteractive` makes a prompt fail
  // instead of waiting, and `-Sta` provides the single-threaded apartment that WPF and shell
  // objects expect.
  const { end, stderr } = await runProgram(
    powershell,
    ["-NoProfile", "-NonInteractive", "-Sta", "-EncodedCommand", program],
    { input: asciiJson(request), timeLimitMs: TIME_LIMIT_MS },
  );
  if (end.kind === "exited" && end.code === 0) return;
  throw new Error(`The taskbar refused the request: ${stderr.text.trim() || end.kind}`);
}

/** PowerShell reads its input in the console's code page, in which only ASCII is safe. */
export function asciiJson(value: unknown): string {
  return JSON.stringify(value).replace(
    /[\u007f-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

/**
 * The COM interfaces must list their methods in the system's order, including those not called
 * here: without `AddTab`, for example, `SetProgressState` would call the wrong slot. The process
 * takes the application id before the jump list is applied, so that the list belongs to that id,
 * and the window gets the same one. The closing `'@` must stay at the start of its line.
 * Backslashes, backticks and `${` would be interpreted by JavaScript first.
 */
const PROGRAM = `
$ErrorActionPreference = 'Stop'
$request = [Console]::In.ReadToEnd() | ConvertFrom-Json
Add-Type -AssemblyName PresentationFramework
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

public static class Taskbar {
  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  public static extern void SetCurrentProcessExplicitAppUserModelID(string id);

  [DllImport("shell32.dll", PreserveSig = false)]
  static extern void SHGetPropertyStoreForWindow(IntPtr window, ref Guid kind,
    [MarshalAs(UnmanagedType.Interface)] out IPropertyStore store);

  [StructLayout(LayoutKind.Sequential, Pack = 4)]
  struct PropertyKey { public Guid Format; public int Id; }

  [StructLayout(LayoutKind.Sequential)]
  struct Text { public short Kind, A, B, C; public IntPtr Value; public IntPtr Rest; }

  [ComImport, Guid("886d8eeb-8cf2-4446-8d02-cdba1dbdcf99"),
   InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IPropertyStore {
    void GetCount(out uint count);
    void GetAt(uint index, out PropertyKey key);
    void GetValue(ref PropertyKey key, out Text value);
    void SetValue(ref PropertyKey key, ref Text value);
    void Commit();
  }

  [ComImport, Guid("ea1afb91-9e28-4b86-90e9-9e9f8a5eefaf"),
   InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface ITaskbarList3 {
    void HrInit();
    void AddTab(IntPtr window);
    void DeleteTab(IntPtr window);
    void ActivateTab(IntPtr window);
    void SetActiveAlt(IntPtr window);
    void MarkFullscreenWindow(IntPtr window, [MarshalAs(UnmanagedType.Bool)] bool full);
    void SetProgressValue(IntPtr window, ulong done, ulong total);
    void SetProgressState(IntPtr window, int state);
  }

  [ComImport, Guid("56fdf344-fd6d-11d0-958a-006097c9a090")]
  class TaskbarList { }

  public static void SetApplicationId(IntPtr window, string id) {
    var kind = typeof(IPropertyStore).GUID;
    IPropertyStore store;
    SHGetPropertyStoreForWindow(window, ref kind, out store);
    var key = new PropertyKey { Format = new Guid("9f4c2855-9f79-4b39-a8d0-e1d42de1d5f3"), Id = 5 };
    var text = new Text { Kind = 31, Value = Marshal.StringToCoTaskMemUni(id) };
    store.SetValue(ref key, ref text);
    store.Commit();
    Marshal.FreeCoTaskMem(text.Value);
  }

  public static void SetProgress(IntPtr window, int state) {
    var list = (ITaskbarList3)new TaskbarList();
    list.HrInit();
    list.SetProgressState(window, state);
  }
}
'@
[Taskbar]::SetCurrentProcessExplicitAppUserModelID($request.applicationId)
if ($request.windowOf) {
  $window = (Get-Process -Id $request.windowOf).MainWindowHandle
  [Taskbar]::SetApplicationId($window, $request.applicationId)
  if ($request.progress) { [Taskbar]::SetProgress($window, [int]($request.progress -eq 'indeterminate')) }
}
if ($request.jumpList) {
  $list = New-Object System.Windows.Shell.JumpList
  foreach ($task in $request.jumpList) {
    $item = New-Object System.Windows.Shell.JumpTask
    $item.ApplicationPath = $task.program
    $item.Arguments = $task.arguments
    $item.Title = $task.title
    $item.Description = $task.description
    $item.IconResourcePath = $task.iconPath
    $item.IconResourceIndex = $task.iconIndex
    $list.JumpItems.Add($item)
  }
  $list.Apply()
}
`;
