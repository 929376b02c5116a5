import { t, type TextKey } from '../../texts';
import type { Catalog, CatalogGroup } from '../../backend/permissions';
import { type Folded, folded, searchFor } from '../../components/search';

export interface Permission {
  id: number;
  name: string;
  title: string; // what it allows, in plain words
  description: string; // the server's description; '' if it would only repeat the title
  isSwitch: boolean;
  searched: Folded;
}

export interface Section {
  title: string;
  permissions: Permission[];
}

const textOr = (key: string, otherwise: string): string => {
  const text = t(key as TextKey);
  return text === key ? otherwise : text;
};

const grantPrefix = 'i_needed_modify_power_';

// The title of a permission that has neither a translation nor a description: "i_client_kick_power" becomes
// "Client kick power".
function spelledOut(name: string): string {
  const words = name.replace(/^[bis]_/, '').replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

export const permissionTitle = (name: string, description = ''): string =>
  textOr(`permission.${name}`, description || spelledOut(name));

// Whether a permission is a yes/no value and not a number.
export const isSwitch = (name = ''): boolean => name.startsWith('b_');

export const valueText = (permission: Pick<Permission, 'isSwitch'>, value: number): string =>
  permission.isSwitch ? t(value === 0 ? 'permissions.no' : 'permissions.yes') : String(value);

// Turns the tree of all permissions into a flat list of sections: the section "Create" below "Channel"
// becomes "Channel › Create".
export function sectionsOf({ groups }: Catalog): Section[] {
  const sections: Section[] = [];
  const add = (group: CatalogGroup, above: string[]): void => {
    const path = [...above, textOr(`permissionSection.${group.name}`, group.name)];
    const permissions = group.permissions
      .filter(({ name }) => !name.startsWith(grantPrefix))
      .map(({ id, name, description }) => {
        const title = permissionTitle(name, description);
        return {
          id,
          name,
          title,
          description: description === title ? '' : description,
          isSwitch: isSwitch(name),
          searched: folded(`${title} ${name} ${name.replaceAll('_', ' ')} ${description}`),
        };
      });
    if (permissions.length > 0) sections.push({ title: path.join(' › '), permissions });
    group.children.forEach((child) => add(child, path));
  };
  groups.forEach((group) => add(group, []));
  return sections;
}

export type Row = { heading: string } | { permission: Permission };

export function matchingRows(
  sections: Section[],
  search: string,
  isWanted: (permission: Permission) => boolean,
): Row[] {
  const isFound = searchFor(search);
  return sections.flatMap(({ title, permissions }): Row[] => {
    const found = permissions.filter((permission) => isFound(permission.searched) && isWanted(permission));
    return found.length > 0 ? [{ heading: title }, ...found.map((permission) => ({ permission }))] : [];
  });
}
