import { Button } from "../ui/Button";
import { confirmSignOut } from "./confirmLeaving";
import { useLogout } from "./useLogout";

export function SignOutButton() {
  const { logout, isLoading } = useLogout();
  return (
    <Button
      variant="outline"
      size="sm"
      loading={isLoading}
      onClick={async () => {
        if (await confirmSignOut()) await logout();
      }}
    >
      Sign out
    </Button>
  );
}
