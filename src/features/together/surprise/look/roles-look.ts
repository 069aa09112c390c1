import { useActivityLayout } from '../../frame/activity-layout';
import { useActivityAppearance } from '../../frame/activity-styles';
import type { RoleFrame, RoleScene } from '../../frame/looks/activity-look';
import { roleLooks } from '../../frame/looks/activity-looks';

export type RolesLook = ReturnType<typeof useRolesLook>;

/** How the pages of an event are dressed now. Lengths go through `px`. */
export function useRolesLook() {
  const { id } = useActivityAppearance('surprise');
  const layout = useActivityLayout();
  return { ...roleLooks[id].dress, layout, px: layout.px };
}

export const frameOf = (scene: RoleScene): RoleFrame => (scene === 'info' ? 'review' : scene);
