import { Button } from "../ui/Button";
import { confirmSignOut } from "./confirmLeaving";
import { useLogout } from "./useLogout";

export function SignOutButton({ className }: { className?: string }) {
  const { logout, isLoading } = useLogout();
  return (
    <Button
      variant="outline"
      size="sm"
      loading={isLoading}
      className={className}
      onClick={async () => {
        if (await confirmSignOut()) await logout();
      }}
    >
      Sign out
    </Button>
  );
}
