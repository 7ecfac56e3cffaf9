import { useState } from "react";
import { useAccountProfile } from "./account-profile.ts";
import "./account-avatar.css";

/** The user's photo, or the first letter of their name. */
export function AccountAvatar({ size = 30 }: { size?: number }) {
  const { name, avatar } = useAccountProfile();
  const [failed, setFailed] = useState<string>();

  if (avatar && avatar !== failed) {
    return (
      <img
        className="account-avatar"
        src={avatar}
        alt=""
        width={size}
        height={size}
        referrerPolicy="no-referrer"
        onError={() => setFailed(avatar)}
      />
    );
  }
  const [initial = ""] = name;
  return (
    <span
      className="account-avatar account-initial"
      aria-hidden="true"
      style={{ width: size, height: size }}
    >
      {initial.toLocaleUpperCase()}
    </span>
  );
}
