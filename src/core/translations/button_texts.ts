/** What buttons say everywhere. A feature takes them up into its own texts: `defineTexts({ ...buttonTexts, … })`. */
export const buttonTexts = {
  cancel: { en: 'Cancel', fr: 'Annuler', es: 'Cancelar', ar: 'إلغاء' },
  close: { en: 'Close', fr: 'Fermer', es: 'Cerrar', ar: 'إغلاق' },
  /** In the button's place for a moment, or in a notice. */
  copied: { en: 'Copied', fr: 'Copié', es: 'Copiado', ar: 'تم النسخ' },
  delete: { en: 'Delete', fr: 'Supprimer', es: 'Eliminar', ar: 'حذف' },
  done: { en: 'Done', fr: 'Terminé', es: 'Listo', ar: 'تم' },
  rename: { en: 'Rename', fr: 'Renommer', es: 'Cambiar nombre', ar: 'إعادة التسمية' },
  retry: { en: 'Retry', fr: 'Réessayer', es: 'Reintentar', ar: 'إعادة المحاولة' },
  save: { en: 'Save', fr: 'Enregistrer', es: 'Guardar', ar: 'حفظ' },
  undo: { en: 'Undo', fr: 'Annuler', es: 'Deshacer', ar: 'تراجع' },
}
