import { useTranslation } from "../../../store/language.tsx";
import { useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { WelcomeVignette } from "./welcome-vignette.tsx";

/** Greets in an empty chat. */
export function WelcomeBlock() {
  const { t } = useTranslation();
  const module = useWorkspaceValue((snapshot) => snapshot.module);
  const hasPicture = useWorkspaceValue(
    ({ settings }) => settings.preferences.dailyVignette !== false,
  );
  return (
    <div id="welcome" className="welcome">
      {hasPicture && <WelcomeVignette />}
      <h2 id="welcomeTitle">{t(module === "code" ? "shell.codeWelcome" : "shell.workWelcome")}</h2>
    </div>
  );
}
