/** What an agent gets of each call. */
export interface BrowserResult extends Record<string, unknown> {
  status: "ready" | "handover_required" | "interrupted" | "canceled" | "device_offline";
  tabId: string;
  reason?: string;
  handoverId?: string;
  completedActions?: number;
}
