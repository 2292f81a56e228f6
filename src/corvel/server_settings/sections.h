// Puts onto the sheet what stands on each page of the editor.
#pragma once
#include "corvel/server_settings/editor_sheet.h"

namespace corvel {

// overview.cc
void fill(EditorSheet&, const ManagementEditor&, const OverviewPage&);
void fill(EditorSheet&, const ManagementEditor&, const ServerPrefsPage&);

// parameters.cc
void fill(EditorSheet&, const ManagementEditor&, const ParametersPage&);
void fill(EditorSheet&, const ManagementEditor&, const ParameterPage&);

// machines.cc
void fill(EditorSheet&, const ManagementEditor&, const MachinesPage&);
void fill(EditorSheet&, const ManagementEditor&, const MachinePage&);
void fill(EditorSheet&, const ManagementEditor&, const RenameMachinePage&);
void fill(EditorSheet&, const ManagementEditor&, const InspectionPage&);

// machine_form.cc
void fill(EditorSheet&, const ManagementEditor&, const MachineFormPage&);
void fill(EditorSheet&, const ManagementEditor&, const MachineFieldPage&);

// access.cc
void fill(EditorSheet&, const ManagementEditor&, const AccessPage&);
void fill(EditorSheet&, const ManagementEditor&, const AskPage&);

// device.cc
void fill(EditorSheet&, const ManagementEditor&, const DevicePage&);
void fill(EditorSheet&, const ManagementEditor&, const KeyLifetimePage&);

// invitations.cc
void fill(EditorSheet&, const ManagementEditor&, const InviteHostPage&);
void fill(EditorSheet&, const ManagementEditor&, const InviteLifetimePage&);
void fill(EditorSheet&, const ManagementEditor&, const InvitationPage&);
void add_close_invitation(EditorSheet&, const ManagementEditor&);

// captions.cc
void fill(EditorSheet&, const ManagementEditor&, const CaptionsPage&);
void fill(EditorSheet&, const ManagementEditor&, const ModelServerPage&);
void fill(EditorSheet&, const ManagementEditor&, const ModelNamePage&);
void fill(EditorSheet&, const ManagementEditor&, const ModelKeyPage&);
void fill(EditorSheet&, const ManagementEditor&, const CaptionIntervalPage&);

// caption_panes.cc
void fill(EditorSheet&, const ManagementEditor&, const CaptionMachinesPage&);
void fill(EditorSheet&, const ManagementEditor&, const ExclusionsPage&);
void fill(EditorSheet&, const ManagementEditor&, const ExclusionPlacePage&);
void fill(EditorSheet&, const ManagementEditor&, const PaneChoicePage&);
void fill(EditorSheet&, const ManagementEditor&, const MuxUuidPage&);
void fill(EditorSheet&, const ManagementEditor&, const PaneIdPage&);

// editor.cc
void fill(EditorSheet&, const ManagementEditor&, const ConfirmPage&);

}  // namespace corvel
