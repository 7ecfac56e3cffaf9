import { useTranslation } from "../../../store/language.tsx";
import { useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { chatProjectContext } from "../../../store/projects/chat-project-context.ts";
import { WelcomeVignette } from "./welcome-vignette.tsx";

/** Greets in an empty chat. */
export function WelcomeBlock() {
  const { t } = useTranslation();
  // A new window begins where one was last, but in no project.
  const builds = useWorkspaceValue(
    (snapshot) => snapshot.module === "code" && chatProjectContext(snapshot) !== undefined,
  );
  const hasPicture = useWorkspaceValue(
    ({ settings }) => settings.preferences.dailyVignette !== false,
  );
  return (
    <div id="welcome" className="welcome">
      {hasPicture && <WelcomeVignette />}
      <h2 id="welcomeTitle">{t(builds ? "shell.codeWelcome" : "shell.workWelcome")}</h2>
    </div>
  );
}
