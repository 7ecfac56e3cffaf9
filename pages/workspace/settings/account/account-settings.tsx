import { useWorkspace } from "../../store/workspace-context.tsx";
import { AccountRow } from "./account-row.tsx";
import { ConnectedAccounts } from "./connected-accounts.tsx";
import { InferenceSources } from "./inference-sources.tsx";

export function AccountSettings() {
  const { store, snapshot } = useWorkspace();
  const hasSources =
    Boolean(store.api?.key?.set ?? store.api?.googleAccount) ||
    snapshot.identity.entitlements !== undefined;
  return (
    <>
      <AccountRow />
      {hasSources && <InferenceSources />}
      {store.api?.extensions?.loginMcp && <ConnectedAccounts />}
    </>
  );
}
