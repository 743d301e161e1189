import type { ReactNode } from "react";
import { Avatar } from "../../ui/Avatar";

interface Member {
  userId?: string;
  name?: string | null;
  email: string;
}

export const displayName = ({ name, email }: Member) => name?.trim() || email;

interface MemberIdentityProps {
  member: Member;
  badges?: ReactNode;
  /** The second line. */
  detail?: string;
  avatar?: ReactNode;
}

export function MemberIdentity({ member, badges, detail, avatar }: MemberIdentityProps) {
  return (
    <div className="flex min-w-0 items-center gap-3">
      {avatar ?? <MemberAvatar member={member} />}
      <div className="min-w-0">
        {/* A menu beside the name makes the line no higher. */}
        <div className="flex items-center gap-1.5 *:[button]:-my-1.5">
          <span className="truncate font-medium">{displayName(member)}</span>
          {badges}
        </div>
        {detail && <div className="truncate text-body-xs text-ink-muted">{detail}</div>}
      </div>
    </div>
  );
}

export function MemberAvatar({ member, className }: { member: Member; className?: string }) {
  return <Avatar name={displayName(member)} colorKey={member.userId || member.email} className={className} />;
}
