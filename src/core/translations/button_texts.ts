/** What buttons say everywhere: `defineTexts` puts them among each feature's own texts, which come before these. */
export const buttonTexts = {
  back: { en: 'Back', fr: 'Retour', es: 'Atrás', ar: 'رجوع' },
  cancel: { en: 'Cancel', fr: 'Annuler', es: 'Cancelar', ar: 'إلغاء' },
  close: { en: 'Close', fr: 'Fermer', es: 'Cerrar', ar: 'إغلاق' },
  continue: { en: 'Continue', fr: 'Continuer', es: 'Continuar', ar: 'متابعة' },
  /** In the button's place for a moment, or in a notice. */
  copied: { en: 'Copied', fr: 'Copié', es: 'Copiado', ar: 'تم النسخ' },
  copy: { en: 'Copy', fr: 'Copier', es: 'Copiar', ar: 'نسخ' },
  delete: { en: 'Delete', fr: 'Supprimer', es: 'Eliminar', ar: 'حذف' },
  done: { en: 'Done', fr: 'Terminé', es: 'Listo', ar: 'تم' },
  /** While there is nothing to show or to press yet. */
  loading: { en: 'Loading…', fr: 'Chargement…', es: 'Cargando…', ar: 'جارٍ التحميل…' },
  more: { en: 'More', fr: 'Plus', es: 'Más', ar: 'المزيد' },
  play: { en: 'Play', fr: 'Lire', es: 'Reproducir', ar: 'تشغيل' },
  record: { en: 'Record', fr: 'Enregistrer', es: 'Grabar', ar: 'تسجيل' },
  refreshNow: { en: 'Refresh now', fr: 'Actualiser maintenant', es: 'Actualizar ahora', ar: 'التحديث الآن' },
  rename: { en: 'Rename', fr: 'Renommer', es: 'Cambiar nombre', ar: 'إعادة التسمية' },
  reset: { en: 'Reset', fr: 'Réinitialiser', es: 'Restablecer', ar: 'إعادة الضبط' },
  retry: { en: 'Retry', fr: 'Réessayer', es: 'Reintentar', ar: 'إعادة المحاولة' },
  save: { en: 'Save', fr: 'Enregistrer', es: 'Guardar', ar: 'حفظ' },
  show: { en: 'Show', fr: 'Afficher', es: 'Mostrar', ar: 'إظهار' },
  tryAgain: { en: 'Try again', fr: 'Réessayer', es: 'Reintentar', ar: 'إعادة المحاولة' },
  undo: { en: 'Undo', fr: 'Annuler', es: 'Deshacer', ar: 'تراجع' },
}
