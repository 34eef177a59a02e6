export interface GalleryCategory {
  id: string;
  name: string;
  description: string;
  /** 1 for the two categories that the application fills itself; they can be neither edited nor deleted. */
  is_system: number;
  sort_order: number;
  created_at: string;
}

/** What is longer is cut at its end. */
export const LONGEST_ITEM_NAME = 120;

/** An image file that lies anywhere on the disk. The gallery only remembers it. */
export interface GalleryItem {
  id: string;
  category_id: string;
  /** The file's name, or the one that the user gave to an upload. */
  name: string;
  file_path: string;
  /** The extension in lower case, without the dot. */
  file_type: string;
  file_size: number;
  /** 0 where the file's header does not tell, as for SVG. */
  width: number;
  height: number;
  source: 'file' | 'folder';
  /** For a folder import the folder that was scanned, else "". */
  folder_root: string;
  folder_recursive: number;
  created_at: string;
}

export interface GalleryCategoryInput {
  name: string;
  description?: string;
}

export interface GalleryPage {
  items: GalleryItem[];
  /** All items that match, on whatever page. */
  total: number;
}

export interface FolderImport {
  added: number;
  /** Pictures that the category held already. */
  skipped: number;
}

export interface GallerySweep {
  removed: number;
  checked: number;
}
