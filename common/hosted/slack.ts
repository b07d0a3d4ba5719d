/** Posts a text to a Slack channel exactly as the operator approved it. */

export interface SlackConnection {
  id: string;
  /** The operator's name for the channel. */
  label: string;
}

export interface AddSlackConnectorRequest {
  label: string;
  webhookUrl: string;
}

export type SlackConnectorAdded =
  { ok: true; connector: SlackConnection } | { ok: false; message: string };

export type SlackConnectorRemoved = { ok: true } | { ok: false; message: string };

export interface PrepareSlackRequest {
  connectorId: string;
  text: string;
}

export type SlackPrepared =
  | {
      ok: true;
      approvalId: string;
      digest: string;
      /** The text as the channel will show it. */
      preview: string;
      connectorLabel: string;
      expiresAt: string;
    }
  | { ok: false; message: string };

export interface SendSlackRequest extends PrepareSlackRequest {
  approvalId: string;
  digest: string;
  boardFolderPath: string;
  taskId?: string;
}

export type SlackSent =
  | { status: "refused"; message: string }
  | {
      /** `unreported` means that it isn't known whether the post arrived. */
      status: "delivered" | "rejected" | "unreported";
      /** Whether the result of the post is on the board's record. */
      outcomeRecorded: boolean;
      detail?: string;
    };
