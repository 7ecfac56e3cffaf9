import { isRecord } from "@zundra/protocol/values";

/** What the user reads when the service refuses something, by its code. */
export const workspaceErrorMessages: Readonly<Record<string, string>> = {
  share_asset_limit:
    "Choose nonempty files up to 16 MiB each and 48 MiB total for this share. Deselect large files and try again.",
  share_transcript_too_large:
    "This conversation is too large to share. Select fewer turns or share only the artifact.",
  subscription_device_offline:
    "Your Google AI subscription desktop is offline. Connect Google AI on this device or add a Gemini API key in Settings.",
  subscription_device_text_required:
    "Update your paired Zundra desktop app to run project tools with Google AI subscription, or connect a Gemini API key in Settings.",
  subscription_auxiliary_unavailable:
    "Assistant background tasks require a Gemini API key or Zundra credits in Settings.",
  billing_source_unavailable:
    "Connect a Gemini API key, Google AI subscription, or Zundra credits in Settings to continue.",
  replica_not_available:
    "This local project copy is unavailable. Reconnect its device and try again.",
  replica_head_mismatch:
    "The Git copies differ or have uncommitted changes. Sync and commit them before switching devices.",
  replica_selection_required: "Select a verified project copy before switching devices.",
  session_busy:
    "This conversation is still processing a reply. Stop it or wait a moment before trying again.",
  interrupt_turn_changed:
    "The current turn changed. Your queued message was preserved; no other turn was interrupted.",
  steering_turn_changed: "This response has ended. Your message was not sent to another response.",
  steering_turn_unavailable:
    "This response is no longer accepting additions. Your message was not sent to another response.",
  steering_approval_pending:
    "Answer the pending approval or question before adding to this response.",
  steering_runtime_update_required:
    "This response started with an older runtime that cannot accept additions. It has not been interrupted.",
  subscription_steering_update_required:
    "The connected desktop needs an app update to accept additions to a cloud response. This response has not been interrupted.",
  steering_unavailable: "This agent cannot accept additions while responding.",
  steering_text_only:
    "Only text can be added to the current response. Send attachments as a separate message.",
  steering_changed:
    "This message was already submitted with different text. Send the revised text again.",
  steering_source_changed:
    "The billing source changed before this addition could be sent. Your message was not resent.",
  steering_not_submitted: "Could not add your message to the current response.",
  session_not_found: "This conversation is no longer available.",
  workspace_not_found: "This workspace is no longer available.",
  project_not_found: "This project is no longer available.",
  revision_conflict: "This conversation changed on another device. Refresh and try again.",
  session_changed: "This conversation changed on another device. Refresh and try again.",
  engine_not_qualified: "The selected model or agent is unavailable in this workspace.",
  github_configuration_unavailable:
    "GitHub connection isn’t available right now. Please try again later.",
  github_connection_required: "Connect your GitHub account to continue.",
  github_reauthorization_required: "Your GitHub connection expired. Reconnect GitHub to continue.",
  github_consent_expired: "GitHub authorization expired. Try connecting again.",
  github_repository_installation_required:
    "Grant Zundra access to this repository in GitHub, then try again.",
  invalid_github_repository: "Enter a valid GitHub repository URL and try again.",
  github_refresh_busy: "Refreshing your GitHub connection. Please try again in a moment.",
  github_identity_unavailable:
    "Couldn’t read your GitHub account details. Please try connecting again.",
  attachment_too_large: "This file is too large to attach. Choose a smaller file.",
  unsupported_attachment: "This file type isn’t supported here.",
  bot_slug_taken: "That assistant address is already in use. Choose a different one.",
  bot_mount_required: "Connect the device hosting this folder before linking it to an assistant.",
  bot_not_found: "This assistant is no longer available.",
  concurrent_file_conflict:
    "This file changed in another session. Refresh and review before trying again.",
  device_offline: "Your desktop device is offline. Reconnect it to access local folders.",
  bridge_offline: "Your desktop device is offline. Reconnect it to access local folders.",
  rate_limited: "Too many requests right now. Please wait a moment and try again.",
  too_many_requests: "Too many requests right now. Please wait a moment and try again.",
};

/** The workspace service refused something, or failed. */
export class WorkspaceHttpError extends Error {
  override readonly name = "WorkspaceHttpError";
  readonly status: number;
  readonly code: string | undefined;
  /** The message is written for the user. */
  readonly userFacing: boolean;

  constructor(status: number, body: unknown) {
    const error = isRecord(body) && isRecord(body.error) ? body.error : {};
    const code = typeof error.code === "string" ? error.code : undefined;
    const known =
      code !== undefined && Object.hasOwn(workspaceErrorMessages, code)
        ? workspaceErrorMessages[code]
        : undefined;
    super(known ?? sentenceOf(error.message) ?? `Zundra workspace request failed (HTTP ${status})`);
    this.status = status;
    this.code = code;
    this.userFacing = known !== undefined;
  }
}

/** Nothing for a bare code: nobody should have to read one. */
function sentenceOf(message: unknown): string | undefined {
  const text = typeof message === "string" ? message.trim() : "";
  return /^[a-z\d_]*$/.test(text) ? undefined : text;
}
